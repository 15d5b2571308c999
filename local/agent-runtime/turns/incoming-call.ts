import { parsePartialJson } from 'ai';
import type { AgentTool } from '../tools/agent-tool';
import type { KnownSecrets } from './known-secrets';
import { createDisplayedToolCall, updateDisplayedToolCall } from './tool-calls';
import type { DisplayedToolCall } from './turn-timeline';

/**
 * The number of characters at the beginning of a call's arguments that are used to describe the call. This is enough to
 * find the path of a file, which comes before the file's content.
 */
const MAX_DESCRIBED_CHARACTERS = 4_000;
const LINES_WORTH_TELLING = 20;

/** A tool call whose arguments the model is still writing, which takes minutes for a long file. */
export class IncomingCall {
  readonly shown: DisplayedToolCall;
  readonly #tool: AgentTool | undefined;
  #head = '';
  #lineCount = 0;
  #isDescribed = false;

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
    this.#lineCount += json.split('\\n').length - 1;
    if (!this.#isDescribed && this.#head.length < MAX_DESCRIBED_CHARACTERS)
      await this.#updateDescription(json);
    if (this.#lineCount < LINES_WORTH_TELLING) return;
    const { display_verb, display_target } = this.shown;
    this.shown.status_text = `${display_verb} ${display_target}: ${this.#lineCount} lines written`;
  }

  async #updateDescription(json: string): Promise<void> {
    this.#head += json;
    const { value } = await parsePartialJson(this.#head);
    await this.secrets.ready();
    try {
      const view = this.#tool?.view(value as Record<string, unknown>);
      if (!view) return;
      // Hides a command until the model has written all of it, because a secret could be recognizable only at the end.
      const visibleView = view.command ? { ...view, target: 'a command' } : view;
      updateDisplayedToolCall(this.shown, visibleView, this.secrets);
      this.#isDescribed = true;
    } catch {}
  }
}
