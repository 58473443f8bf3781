/** The wrappers live among the page's scripts and our helper in a world apart: events are all that they share. */
export const WRAPPER_EVENTS = {
  ask: "tavo-view-ask",
  answer: "tavo-view-answer",
  copy: "tavo-view-copy",
  picker: "tavo-view-picker",
  print: "tavo-view-print",
};
