// The jobs that were finished in one month: "#2026-11", or this month.
const mostRows = 1000;
const number = (value, digits) => value.toLocaleString(undefined, {minimumFractionDigits: digits, maximumFractionDigits: digits});
const duration = seconds => [seconds / 3600, seconds / 60 % 60, seconds % 60].map(part => String(Math.floor(part)).padStart(2, "0")).join(":");

async function show() {
  const wanted = /^#(\d{4})-(\d\d)$/.exec(location.hash), now = new Date();
  const month = wanted ? new Date(wanted[1], wanted[2] - 1) : new Date(now.getFullYear(), now.getMonth());
  const next = step => new Date(month.getFullYear(), month.getMonth() + step);
  const link = date => `#${date.getFullYear()}-${String(date.getMonth() + 1).padStart(2, "0")}`;
  byId("month").textContent = month.toLocaleDateString(undefined, {month: "long", year: "numeric"});
  byId("before").href = link(next(-1));
  byId("after").href = link(next(1));
  byId("after").hidden = next(1) > now;

  const period = `fromdate=${month / 1000}&todate=${next(1) / 1000 - 1}`;
  for (const download of byId("downloads").querySelectorAll("a")) {
    download.href = `api/jobstats.${download.textContent}?${period}`;
    download.download = `jobs${link(month).replace("#", "-")}.${download.textContent}`;
  }
  const columns = "jobid,done_time,jobname,output,media,width,height,copies_printed,inkweight,print_time";
  const hash = location.hash;
  const jobs = await fetch(`api/jobstats.json?${period}&units=cm&columns=${columns}`)
    .then(answer => answer.json()).then(report => report.data.reverse()).catch(() => null);
  if (hash === location.hash) list(jobs);      // else another month is wanted by now
}

function noteOn(jobs) {
  if (!jobs) return "The history can't be read.";
  if (jobs.length === 0) return "No finished jobs were recorded. Recording is switched on in the system settings.";
  return jobs.length > mostRows ? `The last ${number(mostRows, 0)} are listed.` : "";
}

function list(jobs) {
  byId("note").textContent = noteOn(jobs);
  byId("jobs").hidden = byId("totals").hidden = byId("downloads").hidden = !jobs?.length;
  if (!jobs) return;
  const sum = value => jobs.reduce((total, job) => total + value(job), 0);
  showTotals([[number(new Set(jobs.map(job => job.jobid)).size, 0), "jobs"], [number(sum(job => job.width * job.height * job.copies_printed) / 1e4, 1), "m² printed"],
              [number(sum(job => job.inkweight), 1), "g of ink"], [duration(sum(job => job.print_time)), "printing time"]]);
  byId("jobs").querySelector("tbody").replaceChildren(...jobs.slice(0, mostRows).map(job => {
    const finished = new Date(job.done_time * 1000).toLocaleString(undefined, {day: "numeric", month: "short", hour: "numeric", minute: "2-digit"});
    const row = document.createElement("tr");
    for (const text of [finished, job.jobname, job.output, job.media,
                        `${number(job.width, 1)} × ${number(job.height, 1)} cm`, job.copies_printed, `${number(job.inkweight, 1)} g`, duration(job.print_time)])
      row.insertCell().textContent = text ?? "";
    return row;
  }));
}

addEventListener("hashchange", show);
show();
