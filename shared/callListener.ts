/** One that fails keeps nobody else from hearing. Its failure goes where uncaught ones go, with its place. */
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
