/**
 * Calls one of several listeners. If it throws, the others are still called, and the error is reported like any
 * uncaught one.
 */
export function callListener<Values extends unknown[]>(
  listener: (...values: Values) => void,
  ...values: Values
): void {
  try {
    listener(...values);
  } catch (error) {
    void Promise.reject(error);
  }
}
