import icon from '../sign-in/return-icon.png';

export interface QuitConsequences {
  restart: boolean;
  /** Whether quitting would interrupt moving a chat between this computer and the cloud. */
  interruptsHandoff?: boolean;
  installingUpdate?: boolean;
  /** Whether quitting would lose unsent text, because the text can't be written to disk. */
  losesUnsentText?: boolean;
}

export interface QuitConfirmationTexts {
  title: string;
  message: string;
  confirmLabel: string;
}

/**
 * The address to which the page sends the user's answer. It is never contacted, because the navigation is intercepted.
 */
export const CONFIRMATION_ORIGIN = 'https://confirm.vostrel.invalid';

const SCRIPT_NONCE = 'quit-confirmation';

/** The icon and style of small windows that contain only a message and buttons. */
export const DIALOG_HEAD = `<link rel="icon" href="${icon}">
<style>
  :root { color-scheme: light dark; --text: #1b1c22; --muted: #555762; --page: #ffffff; --line: #cdced7; --hover: #f4f4f5; --primary: #1f2027; --primary-hover: #3a3c46; --on-primary: #ffffff; --ring: #4e61d0; }
  @media (prefers-color-scheme: dark) { :root { --text: #ebebf0; --muted: #a6a8b5; --page: #22232a; --line: #3c3e4a; --hover: #2d2e35; --primary: #ebebf0; --primary-hover: #ffffff; --on-primary: #17181d; --ring: #8393ee; } }
  * { box-sizing: border-box; }
  /* Desktops without window frames would let it melt into the window behind. */
  html { height: 100%; background: var(--page); box-shadow: inset 0 0 0 1px var(--line); }
  /* The gap over the buttons gives way to a third line. */
  body { display: grid; align-content: start; grid-template-rows: auto auto minmax(12px, 20px) auto; height: 100%; margin: 0; padding: 20px 20px 0; color: var(--text); font: 13px/20px system-ui, sans-serif; -webkit-user-select: none; user-select: none; }
  h1 { margin: 0 0 4px; font-size: 14px; font-weight: 600; line-height: 20px; }
  p { margin: 0; color: var(--muted); text-wrap: pretty; }
  /* The space below the buttons is part of the form, because the window's height is measured without the body's padding. */
  form { display: flex; grid-row: 4; justify-content: flex-end; gap: 8px; margin: 0; padding-bottom: 12px; }
  button { height: 32px; padding: 0 12px; border: 1px solid var(--line); border-radius: 6px; background: transparent; color: inherit; font: inherit; font-weight: 500; }
  button:hover { background: var(--hover); }
  button[value=confirm] { border-color: transparent; background: var(--primary); color: var(--on-primary); }
  button[value=confirm]:hover { background: var(--primary-hover); }
  button:focus-visible { outline: 2px solid var(--ring); outline-offset: 2px; }
</style>`;

/**
 * Returns the texts of the window that asks whether to quit or restart. They mention everything that would be
 * interrupted or lost.
 */
export function getQuitConfirmationTexts({
  restart,
  interruptsHandoff = false,
  installingUpdate = false,
  losesUnsentText = false,
}: QuitConsequences): QuitConfirmationTexts {
  const lossWarning = losesUnsentText
    ? 'Unsent drafts and prompts couldn’t be saved and will be lost. The disk may be full. '
    : '';
  const action = restart ? 'Restarting' : 'Quitting';
  const confirmLabel = restart || installingUpdate ? 'Restart app' : 'Quit';
  if (installingUpdate) {
    const retryWarning = interruptsHandoff ? ' The active handoff will need to be retried.' : '';
    return {
      title: 'Install update and restart?',
      message: `${lossWarning}Vostrel will install the update and reopen. Running agents and subagents will stop.${retryWarning}`,
      confirmLabel,
    };
  }
  return {
    title: restart ? 'Restart Vostrel?' : 'Quit Vostrel?',
    message: interruptsHandoff
      ? `${lossWarning}A local/cloud handoff is still in progress. ${action} interrupts it, and you’ll need to retry.`
      : `${lossWarning}${action} stops running agents and subagents on this computer.`,
    confirmLabel,
  };
}

/**
 * Returns the HTML of the confirmation window. Its buttons submit a form to `CONFIRMATION_ORIGIN`, which tells the main
 * process what the user has chosen.
 */
export function createQuitConfirmationPage({
  title,
  message,
  confirmLabel,
}: QuitConfirmationTexts): string {
  const policy = [
    "default-src 'none'",
    'img-src data:',
    "style-src 'unsafe-inline'",
    `script-src 'nonce-${SCRIPT_NONCE}'`,
    `form-action ${CONFIRMATION_ORIGIN}`,
  ].join('; ');
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${policy}">
<title>${title}</title>
${DIALOG_HEAD}
</head>
<body>
<h1>${title}</h1>
<p>${message}</p>
<form method="get" action="${CONFIRMATION_ORIGIN}">
<button name="choice" value="cancel" id="cancel" autofocus>Cancel</button>
<button name="choice" value="confirm">${confirmLabel}</button>
</form>
<script nonce="${SCRIPT_NONCE}">
addEventListener('keydown', (event) => {
  if (event.key === 'Escape') document.forms[0].requestSubmit(document.getElementById('cancel'));
});
</script>
</body>
</html>`;
}
