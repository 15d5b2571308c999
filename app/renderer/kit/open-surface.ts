/** Matches menus and dialogs, which keep the keyboard focus while they are open. */
export const SURFACE = ':is([role="menu"], [role="dialog"])';
export const OPEN_SURFACE = `${SURFACE}:is([data-state="open"], [data-state="open"] > *)`;
