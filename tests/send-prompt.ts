import type { Page } from 'playwright-core';
import { eventually, WAIT } from './eventually';

const EDITOR_CHANGE_MS = 5000;

/** Enters a prompt in the message field, and presses the key as soon as the composer accepts it. */
export async function sendPrompt(page: Page, text: string, key = 'Enter'): Promise<void> {
  const field = page.getByRole('textbox', { name: 'Message', exact: true });
  const name = /^(Send message|Stop generating)$/;
  const button = page.getByRole('button', { name, disabled: false });
  await eventually(async () => {
    // Enters the text again if it was lost while the window replaced its first, simple text field with the full editor.
    await field.fill(text, WAIT);
    await button.waitFor({ timeout: EDITOR_CHANGE_MS });
  });
  await field.press(key);
}
