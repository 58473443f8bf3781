export const text = (description: string) => ({ type: "string", description });
export const texts = (description: string) => ({ type: "array", items: { type: "string" }, description });
export const number = (description: string) => ({ type: "number", description });
export const flag = (description: string) => ({ type: "boolean", description });
