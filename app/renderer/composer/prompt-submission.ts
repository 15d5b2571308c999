import type { ComposerFacts } from './composer-facts';

export type SubmitMode = 'send' | 'steer';

interface Prompt {
  mode: SubmitMode;
  text: string;
  clickMonotonicMs: number;
}

/** What a submission needs from the composer. */
export interface SubmissionHost {
  hasDraft(): boolean;
  readDraft(): string;
  writeDraft(text: string): void;
  /** Replaces the draft with the text that isn't sent. */
  leaveInDraft(rest: string): void;
  /** Returns the current facts, with this text as the draft. */
  facts(text: string): ComposerFacts;
  /** Rejects if the prompt was refused. Prompts that are delivered at the same time are sent in order. */
  deliver(mode: SubmitMode, text: string, clickMonotonicMs: number): Promise<void>;
  onStart(text: string): void;
  onBusyChange(isSubmitting: boolean): void;
}

export interface PromptSubmission {
  /** Sends the draft. */
  submit(mode?: SubmitMode): void;
  /** Sends each of these prompts once the page is ready. The draft must begin with them, in this order. */
  submitSoon(texts: string[]): void;
  /** Whether a click on the stop button may be the second click of a double click on "Send". */
  isStopGuarded(): boolean;
  /** Sends the prompts that still wait in the draft, because the user is leaving the chat. */
  leave(): void;
}

const STOP_GUARD_MS = 750;

export function createPromptSubmission(host: SubmissionHost): PromptSubmission {
  /** The number of prompts that have been neither accepted nor refused yet. */
  let pendingCount = 0;
  let stopGuardedUntil = 0;
  /** Prompts to be sent soon. Until then, the draft begins with them. */
  let waiting: Prompt[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function deliver({ mode, text, clickMonotonicMs }: Prompt): Promise<void> {
    try {
      await host.deliver(mode, text, clickMonotonicMs);
    } catch {
      // The page has already shown the reason.
      if (!host.hasDraft()) host.writeDraft(text);
      waiting = [];
    }
    pendingCount--;
    if (pendingCount > 0) return;
    host.onBusyChange(false);
    if (waiting.length > 0) timer = setTimeout(sendWaiting);
  }

  const canSend = ({ mode, text }: Prompt): boolean => {
    const facts = host.facts(text);
    const canSteer = text.trim() !== '' && !facts.hasReadyAttachments;
    return facts.isReadyToSend && (mode === 'send' || canSteer);
  };

  /** Takes the prompts out of the draft in one step, because the first one may give it another place. */
  function send(prompts: Prompt[], rest: string): void {
    if (prompts.length === 0) return;
    stopGuardedUntil = performance.now() + STOP_GUARD_MS;
    pendingCount += prompts.length;
    host.onBusyChange(true);
    for (const { text } of prompts) host.onStart(text);
    host.leaveInDraft(rest);
    for (const prompt of prompts) void deliver(prompt);
  }

  function sendWaiting(): void {
    if (waiting.length === 0) return;
    const prompts: Prompt[] = [];
    let rest = host.readDraft();
    for (const { mode, text, clickMonotonicMs } of waiting) {
      const { canSteer } = host.facts(text);
      const prompt = { mode: canSteer ? mode : 'send', text, clickMonotonicMs } as const;
      // If the user has edited a prompt in the meantime, it has to be sent again.
      if (!rest.startsWith(text) || !canSend(prompt)) break;
      prompts.push(prompt);
      rest = rest.slice(text.length).trimStart();
    }
    waiting = [];
    send(prompts, rest);
  }

  /**
   * Starts a new paragraph where the user went on typing right after a prompt that still waits in the draft.
   * They stay one prompt, because files may have been attached for either text.
   */
  function separateFromWaiting(draft: string): string {
    const first = waiting[0]?.text ?? '';
    const rest = draft.slice(first.length);
    if (!first || !draft.startsWith(first) || !/^\S/.test(rest)) return draft;
    const separated = `${first}\n\n${rest}`;
    host.writeDraft(separated);
    return separated;
  }

  return {
    submit(mode = 'send') {
      if (pendingCount === 0) sendWaiting();
      const text = separateFromWaiting(host.readDraft().replace(/\n+$/, ''));
      const prompt = { mode, text, clickMonotonicMs: performance.now() };
      const { attachments, contextPills } = host.facts(text);
      // A refused prompt returns its attachments and quotes to the composer, where they would get mixed up
      // with those of the next one.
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
