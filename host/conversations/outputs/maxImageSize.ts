export const MAX_IMAGE_SIZE = 25 * 1024 * 1024;
