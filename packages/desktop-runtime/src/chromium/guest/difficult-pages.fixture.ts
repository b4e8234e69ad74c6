import type { RequestListener } from "node:http";

/**
 * Each address says where its page leads, by its link or by itself: "/hangs?asks?silent" to "/asks?silent", and that one
 * to "/silent". None opens windows: one such page has stopped a whole machine.
 */
const START = `<!doctype html><a style="position: fixed; inset: 0; background: silver">next</a><script>
  const next = "/" + location.search.slice(1);
  document.querySelector("a").href = next;
  const otherSite = "//other-" + location.host;
  const show = (name, properties) => document.body.append(Object.assign(document.createElement(name), properties));
  const waitFor = (path) => {
    const request = new XMLHttpRequest();
    request.open("GET", path, false);
    request.send();
  };
  const serveBy = async (script, scope) => {
    await navigator.serviceWorker.register("/" + script, { scope });
    location.href = scope + location.search;
  };
`;

const SCRIPTS = {
  asks: `alert(0);`,
  "asks-to-confirm": `confirm(0); location.href = next;`,
  "asks-for-a-text": `prompt(0);`,
  "asks-soon": `setTimeout(() => alert(0), 100);`,
  "asks-again-and-again": `setInterval(() => confirm(0), 30);`,
  "asks-without-end": `for (;;) alert(0);`,
  "asks-when-left": `onpagehide = () => alert(0);`,
  "asks-when-hidden": `document.onvisibilitychange = () => alert(0);`,
  "asks-while-it-leaves": `setTimeout(() => { location.href = next; setTimeout(() => alert(0)); }, 50);`,
  warns: `onbeforeunload = (event) => event.preventDefault();`,
  "warns-and-asks": `onbeforeunload = (event) => { alert(0); event.preventDefault(); };`,
  "warns-and-leaves": `onbeforeunload = (event) => event.preventDefault(); setInterval(() => { location.href = next; }, 90);`,
  "warns-and-hangs": `onbeforeunload = (event) => event.preventDefault(); setTimeout(() => { for (;;); }, 100);`,

  hangs: `for (;;);`,
  "hangs-soon": `setTimeout(() => { for (;;); }, 100);`,
  "hangs-when-warned": `onbeforeunload = () => { for (;;); };`,
  "hangs-when-left": `onpagehide = () => { for (;;); };`,
  "hangs-at-its-end": `onunload = () => { for (;;); };`,
  "hangs-while-it-leaves": `location.href = next; for (;;);`,
  "hangs-once-it-leaves": `setTimeout(() => { location.href = next; setTimeout(() => { for (;;); }); }, 50);`,
  "waits-for-a-server": `waitFor("/silent");`,
  "waits-for-a-picture": `show("img", { src: "/silent" });`,
  "waits-when-left": `onpagehide = () => waitFor("/silent");`,

  "replaces-itself": `setTimeout(() => location.replace(location.href), 20);`,
  "reloads-itself": `onload = () => location.reload();`,
  refreshes: `show("meta", { httpEquiv: "refresh", content: "0; url=" + next });`,
  "pushes-history": `let n = 0; setInterval(() => history.pushState(n, "", "?" + n++), 5);`,
  "replaces-history": `let n = 0; setInterval(() => history.replaceState(n, "", "#" + n++), 5);`,
  "goes-back": `setTimeout(() => history.back(), 50);`,
  "goes-back-again-and-again": `setInterval(() => history.go(-1), 50);`,
  "changes-its-fragment": `let n = 0; setInterval(() => { location.hash = n++; }, 20);`,
  "stops-itself": `stop();`,
  "stops-while-it-leaves": `setInterval(() => { location.href = next; setTimeout(stop, 5); }, 50);`,
  "writes-itself-anew": `setTimeout(() => { document.open(); document.write("<p>anew"); }, 50);`,
  "closes-itself": `close(); setTimeout(close, 100);`,
  "leaves-for-files": `setInterval(() => { location.href = "/is-a-file"; }, 20);`,
  "leaves-for-a-program": `location.href = "quillmoor-test:" + next;`,
  posts: `show("form", { method: "post", action: next }); document.forms[0].submit();`,

  "has-a-worker": `serveBy("worker.js", "/");`,
  "has-a-silent-worker": `serveBy("silent-worker.js", "/asks");`,
  "has-a-hanging-worker": `serveBy("hanging-worker.js", "/warns");`,

  "paints-without-end": `
    const context = Object.assign(document.createElement("canvas"), { width: 2000, height: 2000 }).getContext("2d");
    document.body.append(context.canvas);
    const paint = () => {
      for (let n = 0; n < 5000; n++) {
        context.fillStyle = "#" + Math.random().toString(16).slice(2, 8);
        context.fillRect(Math.random() * 2000, Math.random() * 2000, 100, 100);
      }
      requestAnimationFrame(paint);
    };
    paint();`,
  "frames-another-site": `onload = () => show("iframe", { src: otherSite + next });`,
  "wants-the-screen": `
    onmousedown = () => { document.documentElement.requestFullscreen(); document.body.requestPointerLock(); };`,
  "frames-a-program": `show("iframe", { src: "quillmoor-test:" });`,
  prints: `print();`,
  "wants-permissions": `
    Notification.requestPermission(); navigator.geolocation.getCurrentPosition(() => {});`,
};

const SERVERS: Record<string, RequestListener> = {
  silent: () => {},
  slow: (_request, response) => void setTimeout(() => response.end("slow"), 1000),
  "half-a-page": (_request, response) => void response.writeHead(200, { "content-type": "text/html" }).write(START),
  "half-a-header": ({ socket }) => void socket.write("HTTP/1.1 200 OK\r\ncontent-"),
  "breaks-off": ({ socket }) => void socket.resetAndDestroy(),
  "is-empty": (_request, response) => void response.writeHead(204).end(),
  "is-a-file": (_request, response) => void response.writeHead(200, { "content-disposition": "attachment" }).end("0"),
  "is-an-archive": (_request, response) =>
    void response.writeHead(200, { "content-type": "application/zip" }).end("PK"),
  "is-a-circle": (request, response) => void response.writeHead(302, { location: request.url }).end(),
  "is-a-letter": (_request, response) => void response.writeHead(302, { location: "mailto:a@b.example" }).end(),
  "is-elsewhere": (_request, response) => void response.writeHead(302, { location: "http://127.0.0.1:1/" }).end(),
};

const WORKERS = {
  worker: "onfetch = (event) => event.respondWith(fetch(event.request));",
  "silent-worker": "onfetch = (event) => event.respondWith(new Promise(() => {}));",
  "hanging-worker": "onfetch = () => { for (;;); };",
};

export const DIFFICULT_PAGES = [...Object.keys(SCRIPTS), ...Object.keys(SERVERS)];

/** What a server of all of them answers, by its paths. */
export const difficultAnswers: Record<string, string | RequestListener> = {
  ...Object.fromEntries(Object.entries(SCRIPTS).map(([name, script]) => [`/${name}`, `${START}${script}</script>`])),
  ...Object.fromEntries(Object.entries(SERVERS).map(([name, answer]) => [`/${name}`, answer])),
  ...Object.fromEntries(
    Object.entries(WORKERS).map(([name, script]): [string, RequestListener] => [
      `/${name}.js`,
      (_request, response) => void response.writeHead(200, { "content-type": "text/javascript" }).end(script),
    ]),
  ),
};
