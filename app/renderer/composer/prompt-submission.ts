import type { ComposerFacts } from './composer-facts';

export type SubmitMode = 'send' | 'steer';

/** What a submission asks of the composer around it, each time anew. */
export interface SubmissionHost {
  hasDraft(): boolean;
  readDraft(): string;
  writeDraft(text: string): void;
  /** What was not sent. */
  leaveInDraft(rest: string): void;
  /** As they are for this text. */
  facts(text: string): ComposerFacts;
  /** Rejects when the prompt was not taken. */
  deliver(mode: SubmitMode, text: string, clickMonotonicMs: number): Promise<void>;
  onStart(text: string): void;
  onBusyChange(isSubmitting: boolean): void;
}

export interface SubmitOptions {
  mode?: SubmitMode;
  text?: string;
  /** What stays in the field. */
  rest?: string;
  clickMonotonicMs?: number;
}

export interface PromptSubmission {
  submit(options?: SubmitOptions): void;
  /** Once the page is there; the draft begins with the text. */
  submitSoon(text: string): void;
  /** The second click of a double click on "Send" may land on the stop button that takes its place. */
  isStopGuarded(): boolean;
  /** What waits leaves the field with its user: whoever comes there next writes something else. */
  leave(): void;
}

const STOP_GUARD_MS = 750;

/** Hands over one prompt at a time. What is sent meanwhile follows as soon as that one was taken. */
export function createPromptSubmission(host: SubmissionHost): PromptSubmission {
  let isInFlight = false;
  let stopGuardedUntil = 0;
  let next: Required<Omit<SubmitOptions, 'rest'>> | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function hand(mode: SubmitMode, text: string, clickMonotonicMs: number): Promise<void> {
    let isTaken = false;
    try {
      await host.deliver(mode, text, clickMonotonicMs);
      isTaken = true;
    } catch {
      // Who refused it has told why.
      if (!host.hasDraft()) host.writeDraft(text);
    }
    isInFlight = false;
    host.onBusyChange(false);
    if (!isTaken) next = null;
    if (next) timer = setTimeout(follow);
  }

  /** What was typed since it was sent begins the next one. Whoever has changed it sends it himself. */
  function follow() {
    if (!next) return;
    const { mode, text, clickMonotonicMs } = next;
    next = null;
    const draft = host.readDraft();
    if (!draft.startsWith(text)) return;
    const rest = draft.slice(text.length).trimStart();
    const { canSteer } = host.facts(text);
    submit({ mode: canSteer ? mode : 'send', text, rest, clickMonotonicMs });
  }

  function submit({
    mode = 'send',
    text: written = host.readDraft(),
    rest = '',
    clickMonotonicMs = performance.now(),
  }: SubmitOptions = {}): void {
    const text = written.replace(/\n+$/, '');
    const hasText = text.trim() !== '';
    if (isInFlight) {
      if (hasText) next = { mode, text, clickMonotonicMs };
      return;
    }
    const facts = host.facts(text);
    if (!facts.isReadyToSend) return;
    if (mode === 'steer' && (!hasText || facts.hasReadyAttachments)) return;
    stopGuardedUntil = performance.now() + STOP_GUARD_MS;
    isInFlight = true;
    host.onBusyChange(true);
    host.onStart(text);
    host.leaveInDraft(rest);
    void hand(mode, text, clickMonotonicMs);
  }

  return {
    submit,
    submitSoon(text) {
      next = { mode: 'send', text, clickMonotonicMs: performance.now() };
      timer = setTimeout(follow);
    },
    isStopGuarded: () => performance.now() < stopGuardedUntil,
    leave() {
      clearTimeout(timer);
      // The chat sends it after the one before.
      isInFlight = false;
      follow();
    },
  };
}
