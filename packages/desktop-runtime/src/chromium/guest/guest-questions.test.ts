import assert from "node:assert/strict";
import { test } from "node:test";
import type { Question } from "../../contract/runtime.ts";
import type { EnginePage } from "../page/page.ts";
import { GuestQuestions } from "./guest-questions.ts";

/** The question that the person gets from a page of "shop.example". */
async function asked(dialog: { type?: "alert" | "confirm"; message?: string; url?: string }): Promise<Question> {
  let shown: Question | undefined;
  const page = { url: () => "https://shop.example/cart", backgroundThrottling: true, on: () => () => {} };
  const questions = new GuestQuestions(page as unknown as EnginePage, async (question) => {
    shown = question;
    return { response: 0, checkboxChecked: false };
  });
  const { type = "alert", message = "Saved", url = page.url() } = dialog;
  await questions.answer({ type, message, url, frameId: "", hasBrowserHandler: false });
  return shown!;
}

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
  const { LANGUAGE } = process.env;
  t.after(() => {
    if (LANGUAGE === undefined) delete process.env.LANGUAGE;
    else process.env.LANGUAGE = LANGUAGE;
  });
  for (const [language, ...buttons] of [
    ["zh_CN", "确定", "取消"],
    ["de:zh_CN", "OK", "Cancel"],
  ]) {
    process.env.LANGUAGE = language;
    assert.deepEqual((await asked({ type: "confirm" })).buttons, buttons);
  }
});
