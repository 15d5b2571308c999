import type { Page } from 'playwright-core';
import { eventually, WAIT } from './eventually';

const EDITOR_CHANGE_MS = 5000;

/** Enters a prompt in the message field, and presses the key as soon as the composer accepts it. */
export async function sendPrompt(page: Page, text: string, key = 'Enter'): Promise<void> {
  const field = page.getByRole('textbox', { name: 'Message', exact: true });
  const name = /^(Send message|Stop generating)$/;
  const button = page.getByRole('button', { name, disabled: false });
  await eventually(async () => {
    // Enters the text repeatedly. The full editor replaces the first one soon after a window has opened, and text that
    // is entered at that moment may be lost.
    await field.fill(text, WAIT);
    await button.waitFor({ timeout: EDITOR_CHANGE_MS });
  });
  await field.press(key);
}
