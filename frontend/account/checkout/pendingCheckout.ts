const KEY = "tavo:pending-model-checkout";

/** Marks a checkout that waits for a sign-in. */
export const pendingCheckout = {
  isSet: () => sessionStorage.getItem(KEY) === "1",
  set: () => sessionStorage.setItem(KEY, "1"),
  clear: () => sessionStorage.removeItem(KEY),
};
