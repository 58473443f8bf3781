/**
 * The wrappers run among the page's scripts, `bridge/viewPage/` in an isolated world. These events are the only way
 * between the two.
 */
export const WRAPPER_EVENTS = {
  ask: "tavo-view-ask",
  answer: "tavo-view-answer",
  copy: "tavo-view-copy",
  picker: "tavo-view-picker",
  print: "tavo-view-print",
};
