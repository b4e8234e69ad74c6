import assert from "node:assert/strict";
import { test } from "node:test";
import type { Question } from "../../contract/runtime.ts";
import { Emitter } from "../../emitter.ts";
import type { EnginePage } from "../page/page.ts";
import { GuestQuestions } from "./guest-questions.ts";

interface Dialog {
  type?: "alert" | "confirm" | "beforeunload";
  message?: string;
  url?: string;
}

/** A page of "shop.example" that asks the person. */
function ask({ type = "alert", message = "Saved", url = "https://shop.example/cart" }: Dialog) {
  const shown: Question[] = [];
  const facts = { url: () => "https://shop.example/cart", backgroundThrottling: true };
  const page = Object.assign(new Emitter(), facts) as unknown as EnginePage;
  const questions = new GuestQuestions(page, async (question) => {
    shown.push(question);
    return { response: 0, checkboxChecked: false };
  });
  const answer = questions.answer({ type, message, url, frameId: "", hasBrowserHandler: false });
  return { page, questions, shown, answer };
}

/** The question that the person gets. */
async function asked(dialog: Dialog): Promise<Question> {
  const { questions, shown, answer } = ask(dialog);
  questions.show(true);
  await answer;
  return shown[0]!;
}

test("a page asks only once the person sees it, and never when they send it elsewhere before", async () => {
  const { questions, shown, answer } = ask({ type: "confirm" });
  await new Promise(setImmediate);
  assert.equal(shown.length, 0);
  questions.show(true);
  assert.equal(await answer, true);

  const left = ask({ type: "confirm" });
  left.page.emit("sentAway");
  assert.equal(await left.answer, false);
  assert.equal(left.shown.length, 0);
});

test("unsaved work keeps no page that nobody sees", async () => {
  const { shown, answer } = ask({ type: "beforeunload" });
  assert.equal(await answer, true);
  assert.equal(shown.length, 0);
});

test("a page's question begins with the page's site, also from a frame that has none", async () => {
  for (const [url, site] of [
    ["https://shop.example/cart", "shop.example"],
    ["https://ads.example:8443/frame", "ads.example:8443"],
    ["about:blank", "shop.example"],
    ["about:srcdoc", "shop.example"],
  ] as const) {
    const { message, detail } = await asked({ url, message: "Quillmoor must be updated" });
    assert.deepEqual([message, detail], [site, "Quillmoor must be updated"], url);
  }
});

test("of a text without end, the person gets the beginning", async () => {
  assert.equal((await asked({ message: "x".repeat(1_000_000) })).detail!.length, 10_000);
});

test("a page's question has buttons in the person's language", async (t) => {
  t.mock.property(process, "env", { ...process.env });
  for (const [language, ...buttons] of [
    ["zh_CN", "确定", "取消"],
    ["de:zh_CN", "OK", "Cancel"],
  ]) {
    process.env.LANGUAGE = language;
    assert.deepEqual((await asked({ type: "confirm" })).buttons, buttons);
  }
});
