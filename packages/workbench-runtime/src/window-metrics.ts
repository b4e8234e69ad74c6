/** The sizes for which the workbench page is laid out. */
export const workbenchWindowMetrics = Object.freeze({
  defaultWidth: 1200,
  defaultHeight: 800,
  minimumWidth: 352,
  minimumHeight: 560,
});
