// Keeps the marked parts of a page up to date and makes the server's tables easier to read. Without scripts all is there, too.
const byId = id => document.getElementById(id);

function element(tag, ...content) {
  const made = document.createElement(tag);
  made.append(...content);
  return made;
}

// totals: [figure, what it counts, class]
function showTotals(totals) {
  byId("totals")?.replaceChildren(...totals.map(([figure, label, kind = ""]) =>
    Object.assign(element("div", element("b", figure), label), {className: kind})));
}

function markJobs(part) {
  const counts = {working: 0, waiting: 0, held: 0, failed: 0, ready: 0};
  for (const row of part.querySelectorAll("tr.JBEV, tr.JBOD")) {
    const first = row.cells[4].textContent.split(" ")[0];
    const kind = {Waiting: "waiting", Held: "held", Heldd: "held", Failed: "failed", Available: "ready"}[first] ?? "working";
    ++counts[kind];
    row.classList.add(kind);
    row.cells[3].style.setProperty("--done", row.cells[3].textContent + "%");
  }
  const labels = {working: "in work", waiting: "waiting", held: "held", failed: "failed"};
  showTotals(Object.entries(labels).map(([kind, label]) => [counts[kind], label, counts[kind] ? kind : ""]));
}

function filterLog(part) {
  const wanted = byId("filter").value.toLowerCase();
  for (const row of part.querySelectorAll("tr:has(td.msg)")) row.hidden = !row.textContent.toLowerCase().includes(wanted);
}

function newestFirst(part) {
  const rows = part.querySelector("tbody");
  for (const row of [...part.querySelectorAll("tr:has(td.msg)")].reverse()) rows.append(row);
  filterLog(part);
}

function listPlugins(part) {
  for (const lines of part.querySelectorAll("p")) {
    const texts = [...lines.childNodes].map(node => node.textContent.trim()).filter(Boolean);
    lines.replaceWith(element("ul", ...texts.map(text => {
      const [, name, version] = /^(.*?)( Rev .*)?$/.exec(text);
      return element("li", name, element("small", version ?? ""));
    })));
  }
}

function prepare(part) {
  if (part.matches(".queues")) markJobs(part);
  if (part.matches(".log")) newestFirst(part);
}

// What somebody marks to copy it stays for a minute. On a screen at the wall, a touch marks a word for ever.
let marked = 0;
document.addEventListener("selectionchange", () => marked = Date.now());
const isMarking = () => !getSelection().isCollapsed && Date.now() - marked < 60000;

let answered = new Date();
async function refresh(part, number) {
  if (document.hidden || isMarking()) return;
  const limit = new AbortController();  // the screens at walls are often too old for AbortSignal.timeout
  setTimeout(() => limit.abort(), 10000);
  try {
    const answer = await fetch(location.href, {signal: limit.signal});
    const page = new DOMParser().parseFromString(await answer.text(), "text/html");
    const fresh = page.querySelectorAll("[data-refresh]")[number];
    prepare(fresh);
    if (fresh.innerHTML !== part.innerHTML) part.replaceChildren(...fresh.childNodes);
    answered = new Date();
    byId("silent").hidden = true;
  } catch {
    byId("silent").textContent = `The server doesn't answer. This is how things stood at ${answered.toLocaleTimeString()}.`;
    byId("silent").hidden = false;
  }
}

document.querySelectorAll("[data-refresh]").forEach((part, number) => {
  prepare(part);
  const later = () => setTimeout(() => refresh(part, number).then(later), part.dataset.refresh * 1000);
  later();
});
document.querySelectorAll(".plugins").forEach(listPlugins);
byId("filter")?.addEventListener("input", () => filterLog(document.querySelector(".log")));
document.title = `${document.querySelector("h1")?.textContent ?? "Status"} – ${document.title}`;

const here = location.pathname === "/" ? "/index" : location.pathname;
for (const link of document.querySelectorAll("a[href]"))
  if (link.pathname === here && (link.matches("nav a") || (link.search && link.search === (location.search || "?5"))))
    link.setAttribute("aria-current", "page");
