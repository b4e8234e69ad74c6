import assert from "node:assert/strict";
import { after, before, describe, test } from "node:test";
import { missingForWindows } from "../display.fixture.ts";
import { compare, SideBySide, type Step } from "./side-by-side.fixture.ts";

const PICTURE =
  "image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAIAAAACCAIAAAD91JpzAAAAEElEQVR42mP4z8AARAwQCgAf7gP9Y167WwAAAABJRU5ErkJggg==";

const missing = missingForWindows();

if (missing !== null) test("a page hears hands as in plain Chromium", { skip: missing });
else describe("a page hears as in plain Chromium", testHands);

function testHands(): void {
  let sides: SideBySide;
  before(async () => {
    sides = await SideBySide.open();
  });
  after(() => sides?.close());

  const rows: [what: string, html: string, steps: Step[]][] = [
    [
      "how text is marked",
      `<p id="text">Some text that is long enough</p>`,
      ["drag text+2+5 text+60+5", "click text+100+5 2", "click text+150+5 3"],
    ],
    [
      "how a card is dragged into a list",
      `<p id="card" draggable="true" ondragstart="event.dataTransfer.setData('text/plain', 'card')">Card</p>
       <ul id="list" ondragover="event.preventDefault()" ondrop="this.append(card)">Cards</ul>`,
      ["press card", "move card+60+9", "move list+30+9", "move list+32+9", "release until dragend"],
    ],
    [
      "how a wheel scrolls",
      `<div id="a" style="position: fixed; inset: 0"></div><p style="width: 5000px; height: 5000px">
       <input id="b" type="number" value="1" readonly style="position: fixed; left: 0; top: 0">
       <script>
         let turned = 0;
         onwheel = ({ timeStamp }) => { turned = timeStamp; };
         onscrollend = () => note(performance.now() > turned + 80 ? "has glided" : "has jumped");
       </script>`,
      [
        "wheel a down until has glided",
        "hold shift",
        "wheel a down until has glided",
        "let shift",
        "wheel a left until has glided",
        "click b",
        "wheel b down until has glided",
      ],
    ],
    [
      "what is typed",
      `<textarea id="text"></textarea>`,
      [
        "click text",
        "type Hi (you)",
        "keys Return x BackSpace Up End shift+Left Delete",
        "keys ctrl+shift+u e 9 space",
      ],
    ],
    [
      "what keys do with Alt and with Caps Lock",
      `<form><input id="a"><button id="b" type="button" accesskey="k">Keep</button></form>`,
      ["click a", "keys alt+Return alt+k", "click a", "keys Caps_Lock", "type ab", "keys Caps_Lock", "type ab"],
    ],
    [
      "what is copied, cut and pasted",
      `<input id="a"><textarea id="b"></textarea>`,
      ["click a", "type Hi", "keys ctrl+a ctrl+c", "click b", "keys ctrl+v ctrl+a ctrl+x ctrl+v ctrl+v"],
    ],
    [
      "what a button copies by a command",
      `<button id="copy" onclick="a.select(); document.execCommand('copy')">Copy</button><input id="a" value="word">
       <textarea id="b"></textarea>`,
      ["click copy", "click b", "keys ctrl+v"],
    ],
    [
      "what is cut out of a frame that a script has written",
      `<input id="a"><iframe id="frame"></iframe><script>
         frame.contentDocument.open();
         frame.contentDocument.write("<body contenteditable>Text");
         frame.contentDocument.close();
       </script>`,
      ["click a", "type word", "keys ctrl+a ctrl+c", "click frame", "keys ctrl+a ctrl+x", "click a", "keys ctrl+v"],
    ],
    [
      "what formatted text brings along",
      `<p><b id="bold">Bold</b> text</p><div id="text" contenteditable>Text</div><textarea id="plain"></textarea>`,
      ["click bold 3", "keys ctrl+c", "click text", "move page+400+400", "keys ctrl+v", "click plain", "keys ctrl+v"],
    ],
    [
      "what a picture brings along",
      `<button id="copy">Copy a picture</button>
       <script>
         const picture = fetch("data:${PICTURE}").then((answer) => answer.blob());
         copy.onclick = async () => {
           await navigator.clipboard.write([new ClipboardItem({ "image/png": picture })]);
           document.body.insertAdjacentHTML("beforeend", "<div id='text' contenteditable>Text</div>");
           note("copied");
         };
       </script>`,
      ["click copy", "click text", "move page+400+400", "keys ctrl+v"],
    ],
    [
      "what was copied elsewhere, also once something else is selected",
      `<p id="text">Some text</p><input id="a">`,
      ["click address", "type word", "keys ctrl+a ctrl+x", "click text+20+5 2", "click a", "keys ctrl+v"],
    ],
    [
      "what a middle click pastes",
      `<p id="text">Some text</p><input id="a"><input id="b">`,
      ["drag text+2+5 text+60+5", "middle a", "click a 2", "middle b"],
    ],
    [
      "when a field is left, and when the person is back",
      `<input id="a"><input id="b"><script>onblur = () => note("away")</script>`,
      ["click a", "type x", "move address", "click address", "type y", "move a", "click a", "type z", "click b"],
    ],
    [
      "when an editor in a frame is left",
      `<iframe id="editor" srcdoc="<body contenteditable>Text"></iframe>`,
      ["click editor", "type x", "move address", "click address", "move editor", "click editor", "type y"],
    ],
    [
      "Tab through the page, out of it and back",
      `<input id="a"><a id="b" href="#">b</a><input id="c">`,
      ["click a", "keys Tab Tab", "keys Tab", "keys shift+Tab", "type x", "click a", "keys shift+Tab", "keys Tab"],
    ],
    [
      "what a field suggests, also after many clicks",
      // In a frame, where no keys are noted: with a choice, plain Chromium tells of some that nobody has pressed.
      `<iframe id="frame" srcdoc="<input list=names><datalist id=names><option>Alpha<option>Beta</datalist><script>
         // The engine takes no key for a moment: the person may mean something else.
         onclick = () => setTimeout(parent.note, 700, 'suggests');
         onchange = ({ target }) => parent.note(target.value);
       </script>"></iframe>`,
      [
        ...Array.from({ length: 20 }, (_, index) => `click page+${20 * index}+300`),
        "click frame+30+20 until suggests",
        "keys Down Down Return until Beta",
      ],
    ],
    [
      "that an arrow key opens what a field suggests",
      `<iframe id="frame" srcdoc="<input list=names size=8><input size=8><datalist id=names><option>Alpha</datalist><script>
         onkeyup = ({ key }) => key === 'ArrowDown' && setTimeout(parent.note, 700, 'suggests');
         onchange = ({ target }) => parent.note(target.value);
       </script>"></iframe>`,
      ["click frame+150+20", "keys shift+Tab", "keys Down until suggests", "keys Down Return until Alpha"],
    ],
    [
      "how long a field suggests",
      `<input id="a" list="names"><datalist id="names"><option>Alpha<option>Beta</datalist><textarea id="b"></textarea>
       <script>onclick = () => setTimeout(note, 700, "suggests")</script>`,
      ["click a until suggests", "keys Tab", "keys Down Return"],
    ],
    [
      "how keys change a closed list",
      `<select id="a"><option>one<option>two<option>three</select><input id="b">`,
      ["click b", "keys shift+Tab Down", "type o"],
    ],
  ];
  for (const [what, html, steps] of rows) {
    test(what, async (t) => {
      const difference = await findDifference(html, steps);
      if (difference === null) return;
      t.diagnostic(difference);
      // One that people would meet comes each time. One that a hiccup of the machine makes doesn't.
      const again = await findDifference(html, steps);
      assert.ok(again === null, again ?? "");
    });
  }

  async function findDifference(html: string, steps: readonly Step[]): Promise<string | null> {
    for await (const told of sides.take(html, steps)) if (told.guest !== told.plain) return compare(told);
    return null;
  }
}
