import { HIDDEN_SURFACE } from './open-surface';

const OPEN_MODALS = `:is(.app-modal__overlay, .dialog)[data-state="open"]:not(${HIDDEN_SURFACE})`;

/** Returns whether a modal covers the page. */
export const isModalOpen = (): boolean => document.querySelector(OPEN_MODALS) !== null;
