import { useContext, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import type { ComposerAttachment } from '../attachments/composer-attachment';
import { useVoiceRecorder } from '../dictation/use-voice-recorder';
import { toast } from '../kit';
import { AwaitedField, type AwaitedText, joinAwaitedText } from '../kit/awaited-field';
import { isFocusReturning } from '../kit/focus-place';
import { OPEN_SURFACE, SURFACE } from '../kit/open-surface';
import { useLatest } from '../kit/use-latest';
import { createSnapshotStore } from '../services/snapshot-store';
import { useLateSnapshot } from '../services/use-late-snapshot';
import type { ChatInputProps } from './chat-input-props';
import { type ComposerFacts, composerFacts } from './composer-facts';
import { keyAction } from './composer-keys';
import type { CaretPlace } from './editor/prompt-field';
import { createInputHistory } from './input-history';
import { appendParagraph, withRecalledMessage, withTranscript } from './joined-draft';
import { createPromptSubmission, type SubmissionHost } from './prompt-submission';
import { useComposerFiles } from './use-composer-files';
import { useDraftText } from './use-draft-text';

/** Pressing again repeats the message in its place. */
const REFUSAL = 'send-refusal';
const NO_TROUBLE = {};
const NO_ATTACHMENTS: ComposerAttachment[] = [];
const NO_PILLS: NonNullable<ChatInputProps['contextPills']> = [];

const factsOf = (props: ChatInputProps, hasText: boolean, isSubmitting: boolean): ComposerFacts =>
  composerFacts({
    hasText,
    isSubmitting,
    attachments: props.attachments ?? NO_ATTACHMENTS,
    contextPills: props.contextPills ?? NO_PILLS,
    chat: props.sendFacts ?? NO_TROUBLE,
    takesFiles: Boolean(props.sessionId),
    isTurnRunning: props.showStopButton ?? false,
    takesSteers: props.onSteer !== undefined,
    isSteerReady: props.isSteerReady ?? false,
  });

/** Runs with each further value, not with the first one. */
function useRequest(key: number, run: () => void): void {
  const answered = useRef(key);
  const latest = useLatest(run);
  useEffect(() => {
    if (answered.current === key) return;
    answered.current = key;
    latest()();
  }, [key, latest]);
}

/** What the composer does; `ChatInput` shows it. */
export function useComposer(props: ChatInputProps) {
  const draft = useDraftText(props.initialDraft ?? '', props.onDraftChange);
  const [submitting] = useState(() => createSnapshotStore(false));
  const isSubmitting = useLateSnapshot(submitting);
  const facts = factsOf(props, !draft.isBlank, isSubmitting);
  const recorder = useVoiceRecorder();
  const latest = useLatest({ props, facts, isSubmitting, recorder });
  const { field, hasText, read, write, leave } = draft;

  const actions = useMemo(() => {
    const history = createInputHistory();
    const factsFor = (text: string) =>
      factsOf(latest().props, text.trim() !== '', latest().isSubmitting);
    const host: SubmissionHost = {
      hasDraft: hasText,
      readDraft: read,
      writeDraft: write,
      leaveInDraft: leave,
      facts: factsFor,
      deliver(mode, text, clickMonotonicMs) {
        const { onSteer, onSubmit } = latest().props;
        return mode === 'steer' && onSteer ? onSteer(text) : onSubmit(text, clickMonotonicMs);
      },
      onStart: (text) => history.sent(latest().props.textPlace ?? '', text),
      onBusyChange: submitting.publish,
    };
    const submission = createPromptSubmission(host);

    const focusSoon = (isStillWanted = () => true) => {
      requestAnimationFrame(() => {
        if (!latest().facts.isTextDisabled && isStillWanted()) field.current?.focus();
      });
    };
    const recall = async () => {
      const before = read();
      const message = await latest().props.onRecallQueuedMessage?.();
      // Nobody else has it, also when an agent's question stands in the field's place by now.
      if (message) leave(withRecalledMessage(read(), before, message));
    };
    const show = (entry: string | null, caret: 'start' | 'end') => {
      if (entry !== null) write(entry, caret);
      return entry !== null;
    };
    const transcribe = async () => {
      const transcript = await latest().recorder.stopAndTranscribe();
      if (transcript) write(withTranscript(read(), transcript));
      focusSoon();
      return transcript !== null;
    };

    return {
      submission,
      focusSoon,
      send: () => submission.submit(),
      /**
       * Takes over what was typed before the chat appeared. If the chat already has a draft, nothing is
       * sent: the user hadn't seen the draft when pressing Enter.
       */
      take(awaited: AwaitedText) {
        const draft = read();
        const isAlone = !factsFor(draft).hasContent;
        const typed = joinAwaitedText(awaited);
        if (typed) write(appendParagraph(draft, typed));
        if (isAlone) submission.submitSoon(awaited.sent);
      },
      stop({ detail }: Pick<MouseEvent, 'detail'>) {
        const isDoubleClick = detail > 1 && submission.isStopGuarded();
        if (isDoubleClick) return;
        latest().props.onCancel?.();
        // The button goes with the turn, and the keyboard's place with it.
        focusSoon();
      },
      onKeyDown(press: KeyboardEvent, caret: CaretPlace) {
        if (!['Enter', 'ArrowUp', 'ArrowDown'].includes(press.key)) return;
        const { key, shiftKey, metaKey, ctrlKey, altKey } = press;
        // Still held since it has sent a prompt, or has opened this chat in the search.
        if (key === 'Enter' && press.repeat && !shiftKey) return press.preventDefault();
        const known = factsFor(read());
        const action = keyAction(
          {
            key,
            shiftKey,
            metaKey,
            ctrlKey,
            altKey,
            caret,
            isBrowsing: history.isBrowsing(),
            canRecall: latest().props.onRecallQueuedMessage !== undefined,
          },
          known,
        );
        const isLeft =
          action === null ||
          (action === 'older' && !show(history.older(read()), 'start')) ||
          (action === 'newer' && !show(history.newer(), 'end'));
        if (isLeft) return;
        press.preventDefault();
        if (action === 'nothing' && known.hasContent && known.sendRefusal) {
          toast(known.sendRefusal, { id: REFUSAL });
        }
        if (action === 'send' || action === 'steer') submission.submit(action);
        if (action === 'recall') void recall();
      },
      async dictate() {
        if (latest().recorder.isRecording) await transcribe();
        else await latest().recorder.startRecording();
      },
      stopDictation: () => void transcribe(),
      async sendDictation() {
        if (await transcribe()) submission.submit();
      },
    };
  }, [field, hasText, read, write, leave, latest, submitting]);

  const { submission, focusSoon, dictate, take } = actions;
  // Before the next page reads what stands in the field.
  useLayoutEffect(() => submission.leave, [submission]);
  useRequest(props.focusRequestKey ?? 0, focusSoon);
  useRequest(props.dictationRequestKey ?? 0, () => void dictate());

  useEffect(() => {
    if (!recorder.isRecording) return;
    return () => {
      // What ended it is gone, and the keyboard's place with it.
      if (document.activeElement === document.body) focusSoon();
    };
  }, [recorder.isRecording, focusSoon]);

  const wantsFocus = useRef(props.autoFocus ?? false);
  const awaitedField = useContext(AwaitedField);
  useLayoutEffect(() => {
    const awaited = awaitedField.read();
    const keyboard = awaitedField.keyboard();
    if (keyboard) wantsFocus.current = keyboard === 'here';
    // At once, so that no letter is lost that is typed while the chat opens.
    const mayFocus = document.hasFocus() && !document.querySelector(OPEN_SURFACE);
    if (wantsFocus.current && mayFocus) field.current?.focus();
    if (awaited) take(awaited);
  }, [field, awaitedField, take]);
  useLayoutEffect(() => awaitedField.onReturn(() => field.current?.focus()), [field, awaitedField]);
  useEffect(() => {
    if (!wantsFocus.current || facts.isTextDisabled) return;
    const decide = (isWanted: boolean) => {
      wantsFocus.current = false;
      if (!isWanted || !document.hasFocus()) return;
      const places = [document.activeElement, document.body];
      // Whoever goes on at once, such as to a menu, is there before the next frame.
      focusSoon(
        () => places.includes(document.activeElement) && !document.querySelector(OPEN_SURFACE),
      );
    };
    if (!document.querySelector(OPEN_SURFACE)) {
      return decide(document.activeElement === document.body);
    }
    // Whoever has opened a menu or a dialog meanwhile stays there until it closes.
    const listener = new AbortController();
    const onFocus = ({ target }: FocusEvent) => {
      if (target instanceof Element && target.closest(SURFACE)) return;
      listener.abort();
      const isReturning = isFocusReturning();
      // At once, so that no key presses what lies behind the dialog.
      if (isReturning && !document.querySelector(OPEN_SURFACE)) field.current?.focus();
      decide(isReturning);
    };
    document.addEventListener('focusin', onFocus, { signal: listener.signal });
    return () => listener.abort();
  }, [facts.isTextDisabled, field, focusSoon]);

  const files = useComposerFiles({
    isLocked: facts.isTextDisabled || !facts.takesFiles,
    freeSlots: facts.freeSlots,
    draft,
    focusSoon,
    onFilesSelected: props.onFilesSelected,
    onRemoveAttachment: props.onRemoveAttachment,
  });
  return { draft, facts, recorder, files, ...actions };
}
