const KEY = "tavo:pending-model-checkout";

/** Remembers that the user wanted to pay and has to sign in first. */
export const pendingCheckout = {
  isSet: () => sessionStorage.getItem(KEY) === "1",
  set: () => sessionStorage.setItem(KEY, "1"),
  clear: () => sessionStorage.removeItem(KEY),
};
