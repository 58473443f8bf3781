/** The look of a tab in a row. The active one is underlined on the row's bottom border. */
export const underlinedTab =
  "-mb-px flex h-9 items-center gap-1.5 whitespace-nowrap rounded-t-badge border-transparent border-b-2 px-0.5 text-list text-secondary transition-colors duration-120 hover:text-primary aria-pressed:border-accent aria-selected:border-accent aria-pressed:text-primary aria-selected:text-primary";
