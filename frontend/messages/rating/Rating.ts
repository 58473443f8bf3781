export type Rating = "positive" | "negative";
