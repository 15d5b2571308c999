/** Matches menus and dialogs, which keep the keyboard focus while they are open. */
export const SURFACE = ':is([role="menu"], [role="dialog"])';

/**
 * Matches surfaces that are open but not displayed, because React has hidden the component to which they belong. The
 * side panel does this with some tools while another one is shown.
 */
export const HIDDEN_SURFACE = ':is([style*="display: none"], [style*="display: none"] *)';
export const OPEN_SURFACE = `${SURFACE}:is([data-state="open"], [data-state="open"] > *):not(${HIDDEN_SURFACE})`;
