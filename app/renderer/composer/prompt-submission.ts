import type { ComposerStatus } from './composer-facts';

export type SubmitMode = 'send' | 'steer';

interface Prompt {
  mode: SubmitMode;
  text: string;
  clickMonotonicMs: number;
}

/** The functions of the composer that are needed to send a prompt. */
export interface PromptSubmissionInputs {
  hasDraft(): boolean;
  readDraft(): string;
  writeDraft(text: string): void;
  /** Replaces the draft with `rest`, the text that remains after removing the prompts being sent. */
  leaveInDraft(rest: string): void;
  /** Returns the composer's status for a draft with this text. */
  getStatus(text: string): ComposerStatus;
  /** Sends a prompt. Rejects if the chat refuses it. Prompts from several calls are sent in order. */
  deliver(mode: SubmitMode, text: string, clickMonotonicMs: number): Promise<void>;
  onStart(text: string): void;
  onBusyChange(isSubmitting: boolean): void;
}

export interface PromptSubmitter {
  /** Sends the draft. */
  submit(mode?: SubmitMode): void;
  /**
   * Removes these texts from the beginning of the draft and sends each as a prompt of its own. Does nothing if the
   * draft begins differently.
   */
  submitSoon(texts: string[]): void;
  /** Whether a click on the stop button may be the second click of a double click on "Send". */
  isStopGuarded(): boolean;
  /** Sends the prompts that are still waiting. Must be called when the user leaves the chat. */
  leave(): void;
}

const STOP_GUARD_MS = 750;

export function createPromptSubmitter(composer: PromptSubmissionInputs): PromptSubmitter {
  /** The number of prompts that are being sent. */
  let pendingCount = 0;
  let stopGuardedUntil = 0;
  let waiting: Prompt[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function deliver({ mode, text, clickMonotonicMs }: Prompt): Promise<void> {
    try {
      await composer.deliver(mode, text, clickMonotonicMs);
    } catch {
      // Puts the refused prompt back into the composer. The page has already shown why it was refused.
      if (!composer.hasDraft()) composer.writeDraft(text);
      waiting = [];
    }
    pendingCount--;
    if (pendingCount > 0) return;
    composer.onBusyChange(false);
    if (waiting.length > 0) timer = setTimeout(sendWaiting);
  }

  const canSend = ({ mode, text }: Prompt): boolean => {
    const status = composer.getStatus(text);
    const canSteer = text.trim() !== '' && !status.hasReadyAttachments;
    return status.isReadyToSend && (mode === 'send' || canSteer);
  };

  function send(prompts: Prompt[], rest: string): void {
    if (prompts.length === 0) return;
    stopGuardedUntil = performance.now() + STOP_GUARD_MS;
    pendingCount += prompts.length;
    composer.onBusyChange(true);
    for (const { text } of prompts) composer.onStart(text);
    // Leave the unsent remainder in the draft before calling `deliver`, which may move the draft to a new chat.
    composer.leaveInDraft(rest);
    for (const prompt of prompts) void deliver(prompt);
  }

  function sendWaiting(): void {
    if (waiting.length === 0) return;
    const prompts: Prompt[] = [];
    let rest = composer.readDraft();
    for (const { mode, text, clickMonotonicMs } of waiting) {
      const { canSteer } = composer.getStatus(text);
      const prompt = { mode: canSteer ? mode : 'send', text, clickMonotonicMs } as const;
      if (!rest.startsWith(text) || !canSend(prompt)) break;
      prompts.push(prompt);
      rest = rest.slice(text.length).trimStart();
    }
    waiting = [];
    send(prompts, rest);
  }

  function separateFromWaiting(draft: string): string {
    const first = waiting[0]?.text ?? '';
    const rest = draft.slice(first.length);
    if (!first || !draft.startsWith(first) || !/^\S/.test(rest)) return draft;
    const separated = `${first}\n\n${rest}`;
    composer.writeDraft(separated);
    return separated;
  }

  return {
    submit(mode = 'send') {
      if (pendingCount === 0) sendWaiting();
      const text = separateFromWaiting(composer.readDraft().replace(/\n+$/, ''));
      const prompt = { mode, text, clickMonotonicMs: performance.now() };
      const { attachments, contextPills } = composer.getStatus(text);
      // Waits until the previous prompt has been accepted or refused. If it is refused, its attachments return to the
      // composer, where they must not be mixed with the new attachments.
      const hasToWait = pendingCount > 0 && attachments.length + contextPills.length > 0;
      waiting = hasToWait && text.trim() ? [prompt] : [];
      if (!hasToWait && canSend(prompt)) send([prompt], '');
    },
    submitSoon(texts) {
      const clickMonotonicMs = performance.now();
      waiting = texts.map((text) => ({ mode: 'send', text, clickMonotonicMs }));
      timer = setTimeout(sendWaiting);
    },
    isStopGuarded: () => performance.now() < stopGuardedUntil,
    leave() {
      clearTimeout(timer);
      sendWaiting();
    },
  };
}
