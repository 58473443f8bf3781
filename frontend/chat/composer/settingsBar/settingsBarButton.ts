/** Classes of the controls below the editor, which look quieter than other buttons. */
export const settingsBarButton =
  "flex h-8 min-w-8 items-center gap-1.5 rounded-row px-2 text-list text-secondary transition-colors duration-120 hover:bg-hover hover:text-primary data-[state=open]:bg-hover data-[state=open]:text-primary";
