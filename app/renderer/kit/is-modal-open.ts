const OPEN_MODALS = '.app-modal__overlay[data-state="open"], .dialog[data-state="open"]';

/** Returns whether a modal covers the page. */
export const isModalOpen = (): boolean => document.querySelector(OPEN_MODALS) !== null;
