/*
 * Checks the verdict on a control's attributes by laying a few of them over a plain text input, so
 * that what a row names is all that can tip it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { browserControlAttributesAreSensitive, type ControlAttributes } from "./sensitive-controls.ts";

const PLAIN: ControlAttributes = {
  type: "text",
  id: null,
  name: null,
  autocomplete: null,
  "aria-label": null,
  placeholder: null,
};

// "api--key" is plain because the pattern allows at most one separator between the words, "cc-exp"
// because number, csc and cvv are the card fields it knows.
for (const [attributes, sensitive] of [
  [{}, false],
  [{ type: " Password " }, true],
  [{ type: "hidden" }, true],
  [{ placeholder: "Your one-time code" }, true],
  [{ id: "API_KEY" }, true],
  [{ id: "api--key" }, false],
  [{ name: "compass" }, true],
  [{ autocomplete: "cc-number" }, true],
  [{ autocomplete: "cc-exp", name: "email", "aria-label": "Card expiry" }, false],
  [{ "aria-label": "We use Cookies" }, true],
] satisfies [Partial<ControlAttributes>, boolean][]) {
  test(`a control with ${JSON.stringify(attributes)} ${sensitive ? "holds a secret" : "is plain"}`, () => {
    assert.equal(browserControlAttributesAreSensitive({ ...PLAIN, ...attributes }), sensitive);
  });
}
