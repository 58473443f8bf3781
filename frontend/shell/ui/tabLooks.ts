/** For each of the tabs that stand on one line, the border of the row below them. */
export const underlinedTab =
  "-mb-px flex h-9 items-center gap-1.5 whitespace-nowrap rounded-t-badge border-transparent border-b-2 px-0.5 text-list text-secondary transition-colors duration-120 hover:text-primary aria-pressed:border-accent aria-selected:border-accent aria-pressed:text-primary aria-selected:text-primary";
