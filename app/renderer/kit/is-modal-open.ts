const OPEN_MODALS = '.app-modal__overlay[data-state="open"], .dialog[data-state="open"]';

/** Whether the page lies behind a modal, out of reach for its user. */
export const isModalOpen = (): boolean => document.querySelector(OPEN_MODALS) !== null;
