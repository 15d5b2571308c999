import { parsePartialJson } from 'ai';
import type { AgentTool } from '../tools/agent-tool';
import type { KnownSecrets } from './known-secrets';
import { createDisplayedToolCall, updateDisplayedToolCall } from './tool-calls';
import type { DisplayedToolCall } from './turn-timeline';

/** Whatever names the file or the place of a call stands in its first characters. */
const LONGEST_HEAD = 4_000;
const LINES_WORTH_TELLING = 20;

/** A call whose arguments are still being written: a long file takes minutes. */
export class IncomingCall {
  readonly shown: DisplayedToolCall;
  readonly #tool: AgentTool | undefined;
  #head = '';
  #lines = 0;
  #known = false;

  constructor(
    id: string,
    name: string,
    tools: readonly AgentTool[],
    private readonly secrets: KnownSecrets,
  ) {
    this.shown = createDisplayedToolCall(id, name);
    this.#tool = tools.find((tool) => tool.name === name);
  }

  async write(json: string): Promise<void> {
    this.#lines += json.split('\\n').length - 1;
    if (!this.#known && this.#head.length < LONGEST_HEAD) await this.#look(json);
    if (this.#lines < LINES_WORTH_TELLING) return;
    const { display_verb, display_target } = this.shown;
    this.shown.status_text = `${display_verb} ${display_target}: ${this.#lines} lines so far`;
  }

  async #look(json: string): Promise<void> {
    this.#head += json;
    const { value } = await parsePartialJson(this.#head);
    await this.secrets.ready();
    try {
      const view = this.#tool?.view(value as Record<string, unknown>);
      if (!view) return;
      // Only its end may tell that it writes a secret.
      const known = view.command ? { ...view, target: 'a command' } : view;
      updateDisplayedToolCall(this.shown, known, this.secrets);
      this.#known = true;
    } catch {
      // Something that the tool needs is not there yet.
    }
  }
}
