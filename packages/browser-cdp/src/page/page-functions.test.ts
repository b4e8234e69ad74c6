import assert from "node:assert/strict";
import { describe, test } from "node:test";
import type { Protocol } from "devtools-protocol";
import { pagesForTests } from "../real-pages.fixture.ts";
import type { PageContext } from "./context.ts";
import type { ElementMetadata } from "./elements.ts";
import { declaration, type PageFunction } from "./page-functions.ts";

const REDACTED = "<browser__redacted_form_control />";
const real = await pagesForTests();
const page = await real.open(real.serve(""));
page.debugger.attach("1.3");
const { frameTree } = await send<Protocol.Page.GetFrameTreeResponse>("Page.getFrameTree");
const { executionContextId: contextId } = await send<Protocol.Page.CreateIsolatedWorldResponse>(
  "Page.createIsolatedWorld",
  { frameId: frameTree.frame.id },
);

async function send<Answer>(method: string, params?: object): Promise<Answer> {
  return (await page.debugger.send(method, params)) as Answer;
}

/** The value of an expression in the world of the page functions. */
async function find(expression: string): Promise<Protocol.Runtime.RemoteObject> {
  const answer = await send<Protocol.Runtime.EvaluateResponse>("Runtime.evaluate", { expression, contextId });
  assert.equal(answer.exceptionDetails?.exception?.description, undefined);
  return answer.result;
}

/** What a page function gives, called on the value of an expression. */
async function call<Value>(name: PageFunction, args: unknown[] = [], on = "globalThis"): Promise<Value> {
  const answer = await send<Protocol.Runtime.CallFunctionOnResponse>("Runtime.callFunctionOn", {
    functionDeclaration: declaration(name),
    objectId: (await find(on)).objectId,
    arguments: args.map((value) => ({ value })),
    returnByValue: true,
    awaitPromise: true,
  });
  assert.equal(answer.exceptionDetails?.exception?.description, undefined);
  return answer.result.value;
}

/** The page gets this content. Shadow trees are written as `<template shadowrootmode="open">`. */
async function show(content: string): Promise<void> {
  await find(`document.documentElement.setHTMLUnsafe(${JSON.stringify(content)})`);
}

async function read(limit = 50_000) {
  return call<PageContext>("context", [limit, true]);
}

describe("a page is read as a person sees it", () => {
  for (const [why, content, expected] of [
    ["text", "<p>One  <b>two</b></p>\n three", "One\ntwo\nthree"],
    ["no scripts and styles", "a<script>b</script><style>c</style><noscript>d</noscript><template>e</template>", "a"],
    ["controls", `<label>Age <input value="7"></label><select name="x"><option>One</select>`, "Age\nAge: 7\nx: One"],
    [
      "nothing hidden",
      `<p hidden>a</p><p inert>b</p><p style="visibility: hidden">c</p><p style="opacity: 0">d</p>`,
      "",
    ],
    ["no collapsed panel", `<div style="height: 0; overflow: hidden">a</div>`, ""],
    ["no fallback", "<canvas><p>a</canvas><video><p>b</video>", ""],
    ["no text of size 0", `<span style="font-size: 0">a</span><div style="transform: scale(0)">b</div>`, ""],
    ["a body that is only contents", `<body style="display: contents"><p>a`, "a"],
    ["a body without a height", `<body style="overflow: hidden"><main style="position: fixed">a`, "a"],
    ["a wrapper without a box", `<div><div style="position: absolute">a<i style="display: contents">b`, "a\nb"],
    [
      "shadow trees and what their slots were given",
      `<div><template shadowrootmode="open"><i>a</i> <b><slot></slot></b> <slot name="x">c</slot></template>b</div>`,
      "a\nb\nc",
    ],
    ["no secrets", `<section aria-label="Cookies">a</section><i id="api-key">b</i>c`, `${REDACTED}\n${REDACTED}\nc`],
    ["no secrets that aren't there", `<div id="token"></div><div id="pass"><p hidden>a</p></div>b`, "b"],
  ] as const) {
    test(why, async () => {
      await show(content);
      assert.equal((await read()).content, expected);
    });
  }

  test("up to a limit", async () => {
    await show("<p>abc<p>def<p>ghi");
    for (const [limit, expected] of [
      [3, "abc"],
      [4, "abc\n"],
      [6, "abc\nde"],
      [11, "abc\ndef\nghi"],
    ] as const) {
      assert.equal((await read(limit)).content, expected);
    }
  });
});

test("a page's title and address are told up to a limit", async () => {
  await find(`document.title = "a".repeat(9e5); history.pushState(null, "", "#" + "a".repeat(9e5))`);
  const { title, url } = await read();
  assert.deepEqual([title.length, url.length], [2_000, 50_000]);
  await find(`history.pushState(null, "", "#")`);
});

test("what was moved here from a frame of the page is read like the rest, and its secrets aren't", async () => {
  await show("<iframe></iframe>");
  await find(`{
    const { body } = document.querySelector("iframe").contentDocument;
    body.innerHTML = '<div>a<p id="api-key">secret</p></div>';
    document.body.append(body.firstChild);
  }`);
  assert.equal((await read()).content, `a\n${REDACTED}`);
});

describe("what is selected is told", () => {
  const secret = `<i id="api-key">secret</i>`;
  for (const [why, content, act, expected] of [
    ["as it is", "<p>one two", `getSelection().selectAllChildren(document.querySelector("p"))`, "one two"],
    ["unless a secret is in it", `<p>one ${secret} two`, `getSelection().selectAllChildren(document.body)`, null],
    [
      "unless it is inside a secret",
      `<p>${secret}`,
      `getSelection().selectAllChildren(document.querySelector("i"))`,
      null,
    ],
    [
      "unless it lies in a shadow tree, in a secret",
      `<div><template shadowrootmode="open"><p>${secret}</template></div>`,
      `getSelection().selectAllChildren(document.querySelector("div").shadowRoot.querySelector("i"))`,
      null,
    ],
    [
      "unless a component shows it as a secret",
      `<p>one <span><template shadowrootmode="open"><u id="token"><i><slot></slot></i></u></template>secret</span>`,
      "getSelection().selectAllChildren(document.body)",
      null,
    ],
    [
      "beside a component's secret",
      `<main><template shadowrootmode="open"><i id="token">secret</i><slot></slot></template>one</main>`,
      "getSelection().selectAllChildren(document.body)",
      "one",
    ],
    ["from a field", `<input value="one">`, `document.querySelector("input").select()`, "one"],
    [
      "unless the field is secret, even when the focus has left it",
      `<input name="token" value="secret">`,
      `{ const field = document.querySelector("input"); field.focus(); field.select(); field.blur() }`,
      null,
    ],
    [
      "unless the field is secret and in a shadow tree",
      `<div><template shadowrootmode="open"><input name="token" value="secret"></template></div>`,
      `{ const field = document.querySelector("div").shadowRoot.querySelector("input"); field.select(); field.blur() }`,
      null,
    ],
    [
      "unless the secret is deep in a closed shadow tree",
      "<div>",
      `{
        const root = document.querySelector("div").attachShadow({ mode: "closed" });
        root.innerHTML = '<p>one ${secret}</p>';
        getSelection().selectAllChildren(root.querySelector("p"));
      }`,
      null,
    ],
  ] as const) {
    test(why, async () => {
      await show(content);
      await find(act);
      assert.equal((await read()).selection, expected);
    });
  }
});

describe("an element is told by", () => {
  const secret = `<i id="api-key">secret</i>`;
  for (const [why, content, expected] of [
    [
      "its label",
      `<label for="x">Your <script>no</script> name</label><input id="x" value="Ann" title="no">`,
      { tag: "INPUT", type: "", role: "textbox", name: "Your name", disabled: false, value: "Ann" },
    ],
    [
      "its text, without secrets in it",
      `<main role="main" id="x">Your key ${secret}`,
      { role: "main", name: "Your key" },
    ],
    ["the beginning of its text", `<div role="main" id="x"> ${"ab ".repeat(200)}`, { name: "ab ".repeat(80) }],
    ["its name when its text is a secret", `<code tabindex="0" id="x" name="api-key">secret`, { name: "api-key" }],
    [
      "its text when it leads to a secret",
      `<a href="/" id="x" class="y" name="token">Show</a>`,
      { role: "link", name: "Show" },
    ],
    [
      "what its slot was given",
      `<div><template shadowrootmode="open"><button id="x"><slot></slot></button></template>Go</div>`,
      { name: "Go" },
    ],
    [
      "its class of control, whatever its inputs are called",
      `<form id="x" title="Sign in"><input name="title"><input name="value"><input name="disabled"><input name="getAttribute">`,
      { tag: "FORM", name: "Sign in", disabled: false },
    ],
    [
      "nothing of a password but its name",
      `<input id="x" type="password" placeholder="Password" value="secret">`,
      { name: "Password", value: REDACTED },
    ],
    [
      "its output, without secrets in it",
      `<output role="status" id="x">Your code: ${secret}</output>`,
      { value: "Your code: " },
    ],
    [
      "a role of one short line",
      `<i id="x" role="link \n\n Approved ${"x".repeat(999)}">`,
      { role: `link Approved ${"x".repeat(226)}` },
    ],
    ["being switched off with all around it", `<fieldset disabled><input id="x">`, { disabled: true }],
  ] as const) {
    test(why, async () => {
      await show(content);
      const on = `[document.querySelector("#x") ?? document.querySelector("div").shadowRoot.querySelector("#x")]`;
      const [found] = await call<ElementMetadata[]>("describeAll", [], on);
      assert.deepEqual({ ...found, ...expected }, found);
      assert.ok(!JSON.stringify(found).includes("secret"));
    });
  }
});

describe("an agent may act on an element", () => {
  for (const [why, content, act, editing, expected] of [
    ["that is as it was", `<button id="x">Save</button>`, "", false, null],
    ["whose value has changed", `<input id="x">`, `x.value = "new"`, true, null],
    ["unless it has another name now", `<button id="x">Save</button>`, `x.textContent = "Delete"`, false, "STALE_REF"],
    ["unless it is gone", `<button id="x">Save</button>`, "x.remove()", false, "STALE_REF"],
    [
      "unless its row has become another one, however its buttons are laid out",
      `<table><tr id="token"><td><b>Ann</b><td><ul><li><button>Edit</button><li><button id="x">Delete</button></ul></table>`,
      `document.querySelector("b").textContent = "Ben"; document.body.style.marginTop = "100px"`,
      false,
      "STALE_REF",
    ],
    [
      "unless it is the only one of its kind, and what it belongs to has become another thing",
      `<main><h1>Ann</h1><button id="x">Delete</button></main>`,
      `document.querySelector("h1").textContent = "Ben"; document.body.style.marginTop = "100px"`,
      false,
      "STALE_REF",
    ],
    [
      "that is a row itself, whatever becomes of the others",
      `<ul><li>Ann<li id="x" tabindex="0">Ben</ul>`,
      `x.previousSibling.innerHTML = "<p>Cleo<p>Dan<p>Eva"`,
      false,
      null,
    ],
    [
      "unless it was switched off",
      `<button id="x">Save</button>`,
      "x.disabled = true",
      false,
      "ELEMENT_NOT_ACTIONABLE",
    ],
    [
      "unless it was hidden",
      `<div><button id="x">Save</button></div>`,
      "x.parentNode.hidden = true",
      false,
      "ELEMENT_NOT_ACTIONABLE",
    ],
    ["unless it fills in a secret", `<form name="cookie"><input id="x">`, "", true, "POLICY_BLOCKED"],
    [
      "unless it fills in a secret beside an input called getAttribute",
      `<form name="cookie"><input name="getAttribute"><input id="x">`,
      "",
      true,
      "POLICY_BLOCKED",
    ],
    ["unless it types into a box to tick", `<input id="x" type="checkbox">`, "", true, "ELEMENT_NOT_EDITABLE"],
    [
      "unless it types where text is only shown",
      `<textarea id="x" readonly></textarea>`,
      "",
      true,
      "ELEMENT_NOT_EDITABLE",
    ],
  ] as const) {
    test(why, async () => {
      await show(content);
      await find(`globalThis.x = document.querySelector("#x")`);
      const [seen] = await call<ElementMetadata[]>("describeAll", [], "[x]");
      await find(act);
      assert.equal(await call("check", [seen, [], editing], "x"), expected);
    });
  }
});

test("what can be seen and used is found in its order, up to a limit", async () => {
  await show(`<a href="/" id="1"></a><a>x</a><div><template shadowrootmode="open"><button id="2"></button><slot></template>
    <input id="3"></div><p hidden><button></button></p><i tabindex="0" style="opacity: 0">x</i>
    <input type="checkbox" style="opacity: 0; pointer-events: none"><i role="button" id="4">x`);
  const found = async (limit: number) =>
    (await find(`(${declaration("collect")})(${limit}).map((element) => element.id).join()`)).value;
  assert.equal(await found(500), "2,3,4");
  assert.equal(await found(2), "2,3");
});
