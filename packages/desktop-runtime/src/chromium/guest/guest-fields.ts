import type { EnginePage } from "../page/page.ts";
import type { Picked } from "../page-world/guest-page/guest-pickers.ts";

/** Opens what belongs to a field. The engine itself would do so where nobody sees it. */
export class GuestFields {
  readonly #page: EnginePage;
  /** Tells the field for which the person chooses. */
  #pick: (picked: Picked) => Promise<unknown> = async () => {};

  /** `show` is told of a date, a colour or the like, which the person chooses in the page around the guest; "null" ends it. */
  constructor(page: EnginePage, show: (picker: string) => void) {
    this.#page = page;
    page.on("document", (document) => {
      show("null");
      // Only a page that is just used may open one.
      const showList = { expression: "quillmoorShowList()", userGesture: true };
      document.on("list", (_, frame, contextId) =>
        page.change(() => frame.send("Runtime.evaluate", { ...showList, contextId })),
      );
      document.on("picker", (picker, frame, contextId) => {
        // An agent writes into the field instead.
        if (!page.backgroundThrottling) return;
        this.#pick = (picked) =>
          frame.send("Runtime.evaluate", { expression: `quillmoorPick(${JSON.stringify(picked)})`, contextId });
        show(picker);
      });
    });
  }

  pick(picked: Picked): void {
    this.#page.change(() => this.#pick(picked));
  }
}
