/** The id of the restart button on the page that replaces the interface after a crash. */
export const RESTART_BUTTON_ID = 'vostrel-restart-app';

export const RECOVERY_TEXTS = {
  title: 'Something went wrong',
  message: 'Vostrel couldn’t display this screen. Restart the app to try again.',
  restart: 'Restart app',
};

/**
 * The styles of two screens: the page that replaces the interface after a crash, and the message that the interface
 * shows if it can't be rendered. They don't depend on other styles or variables, because these may not be loaded.
 */
export const RECOVERY_STYLE = `
.recovery { position: fixed; z-index: 2147483647; inset: 0; display: grid; overflow: auto; padding: 24px; place-items: center; background: #17181d; color: #ebebf0; color-scheme: dark; font: 13px/20px system-ui, sans-serif; }
.recovery * { box-sizing: border-box; margin: 0; }
.recovery__content { max-width: 400px; text-align: center; }
.recovery__artwork { width: 80px; height: 80px; margin: 0 auto 20px; overflow: hidden; border-radius: 50%; }
.recovery__artwork img { display: block; width: 100%; height: 100%; }
.recovery__artwork .is-dark, body.dark .recovery__artwork .is-light { display: none; }
body.dark .recovery__artwork .is-dark { display: block; }
@media (prefers-color-scheme: dark) {
  body:not(.light) .recovery__artwork .is-light { display: none; }
  body:not(.light) .recovery__artwork .is-dark { display: block; }
}
.recovery h1 { margin-bottom: 4px; font-size: 16px; font-weight: 600; line-height: 24px; }
.recovery p { color: #a6a8b5; text-wrap: balance; }
.recovery button { height: 32px; margin-top: 20px; padding: 0 12px; border: 0; border-radius: 6px; background: #ebebf0; color: #17181d; font: inherit; font-weight: 500; }
.recovery button:hover { background: #ffffff; }
.recovery button:focus-visible { outline: 2px solid #8393ee; outline-offset: 2px; }
.recovery button + p { margin-top: 12px; }
`;
