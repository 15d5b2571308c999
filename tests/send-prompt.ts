import type { Page } from 'playwright-core';
import { WAIT } from './eventually';

/** Writes it and presses the key, once the composer takes a prompt: until then nothing comes of a key. */
export async function sendPrompt(page: Page, text: string, key = 'Enter'): Promise<void> {
  const field = page.getByRole('textbox', { name: 'Message' });
  await field.fill(text, WAIT);
  const name = /^(Send message|Stop generating)$/;
  await page.getByRole('button', { name, disabled: false }).waitFor(WAIT);
  await field.press(key);
}
