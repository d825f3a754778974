// Keeps the marked parts of a page up to date, and marks jobs that failed or are in work.
function mark(part) {
  for (const row of part.querySelectorAll("tr.JBEV, tr.JBOD")) {
    const percent = row.cells[3], status = row.cells[4].textContent;
    row.classList.toggle("failed", status.startsWith("Failed"));
    row.classList.toggle("working", /^(\w+ing)( \(Asset\))?$/.test(status));
    percent.style.setProperty("--done", percent.textContent + "%");
  }
}

async function refresh(part, number) {
  if (document.hidden || !getSelection().isCollapsed) return;
  const answer = await fetch(location.href);
  if (!answer.ok) return;
  const page = new DOMParser().parseFromString(await answer.text(), "text/html");
  const fresh = page.querySelectorAll("[data-refresh]")[number];
  mark(fresh);
  if (fresh.innerHTML !== part.innerHTML) part.innerHTML = fresh.innerHTML;
}

document.querySelectorAll("[data-refresh]").forEach((part, number) => {
  mark(part);
  const again = () => refresh(part, number).catch(() => {}).finally(() => setTimeout(again, part.dataset.refresh * 1000));
  setTimeout(again, part.dataset.refresh * 1000);
});

for (const link of document.querySelectorAll("nav a, .choices a"))
  if (link.href === location.href || (link.matches("nav a") && location.pathname === "/" && link.pathname === "/index"))
    link.setAttribute("aria-current", "page");
