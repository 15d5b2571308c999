/** What takes the keyboard for as long as it is open. */
export const SURFACE = ':is([role="menu"], [role="dialog"])';
export const OPEN_SURFACE = `${SURFACE}:is([data-state="open"], [data-state="open"] > *)`;
