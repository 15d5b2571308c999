import type { Page } from 'playwright-core';
import { eventually, WAIT } from './eventually';

const EDITOR_CHANGE_MS = 5000;

/** Writes it and presses the key, once the composer takes a prompt: until then nothing comes of a key. */
export async function sendPrompt(page: Page, text: string, key = 'Enter'): Promise<void> {
  const field = page.getByRole('textbox', { name: 'Message' });
  const name = /^(Send message|Stop generating)$/;
  const button = page.getByRole('button', { name, disabled: false });
  await eventually(async () => {
    // The first editor of a window gives way to a better one, and with it a text that comes just then.
    await field.fill(text, WAIT);
    await button.waitFor({ timeout: EDITOR_CHANGE_MS });
  });
  await field.press(key);
}
