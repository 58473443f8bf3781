/** The pages of the built-in browser are drawn outside of the body, and have the keyboard there. */
export function webPageHasKeyboard(): boolean {
  const { activeElement, body } = document;
  return activeElement !== null && !body.contains(activeElement);
}
