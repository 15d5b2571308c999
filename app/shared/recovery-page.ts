/** The button of the page that stands in for a broken interface; the bridge makes it work. */
export const RESTART_BUTTON_ID = 'vostrel-restart-app';
