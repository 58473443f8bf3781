/** Whether a page of the built-in browser has the focus. These pages are drawn outside the `<body>`. */
export function webPageHasKeyboard(): boolean {
  const { activeElement, body } = document;
  return activeElement !== null && !body.contains(activeElement);
}
