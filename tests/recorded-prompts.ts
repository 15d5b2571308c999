import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { eventually, WAIT } from './eventually';
import { showChat } from './sidebar-steps';
import { SimulatedProviders } from './simulated-providers';
import { WorkingApplication } from './working-application';

const CLAUDE = { provider: 'anthropic', model_id: 'anthropic_claude_opus_5_5' };

/** Starts an application whose simulated model records the prompts that it receives. */
export async function startPromptRecording() {
  const providers = new SimulatedProviders(() => ({ text: 'Thanks.' }));
  const working = await WorkingApplication.start(undefined, await providers.start());
  const keys = { anthropic_api_key: 'sk-ant-key-of-the-user-1234' };
  const state = { redacted_label: '1234', validation_status: 'valid', last_validated_at: null };
  await working.call('credentials.saveApiKeys', keys, { anthropic: state });
  const { page } = working;
  await Promise.all([page.waitForEvent('load'), page.evaluate('location.reload()')]);
  const field = () => working.page.locator('.prompt-markdown-editor[aria-disabled="false"]');
  return {
    working,
    field,
    async openChat(): Promise<string> {
      const id = await working.newChat('full_access', CLAUDE);
      await showChat(working.page, id);
      await field().click(WAIT);
      return id;
    },
    /**
     * Returns the user's prompts from the last request to the model, without the text that the application adds to
     * them.
     */
    heard(): string[] {
      const { messages } = JSON.parse(providers.requests.at(-1)?.body ?? '{"messages":[]}');
      return messages
        .filter(({ role }: { role: string }) => role === 'user')
        .flatMap(({ content }: { content: { text: string }[] }) => content)
        .map(({ text }: { text: string }) =>
          text.replace(/\n\nState of the checkout when .*$/s, ''),
        );
    },
    async send(): Promise<void> {
      // The prompt must be in the field before Enter is pressed.
      await eventually(async () => expect(await field().textContent()).not.toBe(''));
      await working.page.keyboard.press('Enter');
      await eventually(async () => expect(await field().textContent()).toBe(''));
    },
    async stop(): Promise<void> {
      await working.stop();
      providers.stop();
    },
  };
}

/** Types a text, with Shift+Enter between its lines. */
export async function typeLines({ keyboard }: Page, text: string): Promise<void> {
  for (const [place, line] of text.split('\n').entries()) {
    if (place > 0) await keyboard.press('Shift+Enter');
    await keyboard.type(line);
  }
}
