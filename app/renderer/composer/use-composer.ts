import { useContext, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import type { ComposerAttachment } from '../attachments/composer-attachment';
import { useVoiceRecorder } from '../dictation/use-voice-recorder';
import { toast } from '../kit';
import { joinTypeAheadText, TypeAheadContext, type TypeAheadText } from '../kit/early-input';
import { isFocusBeingRestored } from '../kit/focus-place';
import { OPEN_SURFACE, SURFACE } from '../kit/open-surface';
import { useLatest } from '../kit/use-latest';
import { createSnapshotStore } from '../services/snapshot-store';
import { useStoreValueInNextTask } from '../services/use-deferred-snapshot';
import { appendDictatedText, appendParagraph, mergeRecalledMessageIntoDraft } from './add-to-draft';
import type { ChatInputProps } from './chat-input-props';
import { type ComposerStatus, getComposerStatus } from './composer-facts';
import { getComposerKeyAction } from './composer-key-actions';
import type { CaretPlace } from './editor/prompt-field';
import { createPromptHistory } from './input-history';
import { createPromptSubmitter, type PromptSubmissionInputs } from './prompt-submission';
import { useComposerFileHandlers } from './use-composer-files';
import { useDraftText } from './use-draft-text';

/**
 * The id of the message that says why a prompt can't be sent. Pressing Enter again replaces the message instead of
 * adding another.
 */
const REFUSAL_TOAST_ID = 'send-refusal';
const NO_SEND_FACTS = {};
const NO_ATTACHMENTS: ComposerAttachment[] = [];
const NO_PILLS: NonNullable<ChatInputProps['contextPills']> = [];

const getStatus = (
  props: ChatInputProps,
  hasText: boolean,
  isSubmitting: boolean,
): ComposerStatus =>
  getComposerStatus({
    hasText,
    isSubmitting,
    attachments: props.attachments ?? NO_ATTACHMENTS,
    contextPills: props.contextPills ?? NO_PILLS,
    chat: props.sendFacts ?? NO_SEND_FACTS,
    takesFiles: Boolean(props.sessionId),
    isTurnRunning: props.showStopButton ?? false,
    takesSteers: props.onSteer !== undefined,
    isSteerReady: props.isSteerReady ?? false,
  });

/** Calls `run` whenever the key changes, but not on the first render. */
function useRunOnChange(key: number, run: () => void): void {
  const answered = useRef(key);
  const latest = useLatest(run);
  useEffect(() => {
    if (answered.current === key) return;
    answered.current = key;
    latest()();
  }, [key, latest]);
}

/** Provides the state and behavior of the composer, which `ChatInput` renders. */
export function useComposer(props: ChatInputProps) {
  const draft = useDraftText(props.initialDraft ?? '', props.onDraftChange);
  const [submitting] = useState(() => createSnapshotStore(false));
  const isSubmitting = useStoreValueInNextTask(submitting);
  const status = getStatus(props, !draft.isBlank, isSubmitting);
  const recorder = useVoiceRecorder();
  const latest = useLatest({ props, status, isSubmitting, recorder });
  const { field, hasText, read, write, leave } = draft;

  const actions = useMemo(() => {
    const history = createPromptHistory();
    const getStatusFor = (text: string) =>
      getStatus(latest().props, text.trim() !== '', latest().isSubmitting);
    const host: PromptSubmissionInputs = {
      hasDraft: hasText,
      readDraft: read,
      writeDraft: write,
      leaveInDraft: leave,
      getStatus: getStatusFor,
      deliver(mode, text, clickMonotonicMs) {
        const { onSteer, onSubmit } = latest().props;
        return mode === 'steer' && onSteer ? onSteer(text) : onSubmit(text, clickMonotonicMs);
      },
      onStart: (text) => history.sent(latest().props.textPlace ?? '', text),
      onBusyChange: submitting.publish,
    };
    const submission = createPromptSubmitter(host);

    const focusSoon = (isStillWanted = () => true) => {
      requestAnimationFrame(() => {
        if (!latest().status.isTextDisabled && isStillWanted()) field.current?.focus();
      });
    };
    const recall = async () => {
      const before = read();
      const message = await latest().props.onRecallQueuedMessage?.();
      // Write the draft with `leave`, which stores it for the original chat even if the user has opened another chat in
      // the meantime.
      if (message) leave(mergeRecalledMessageIntoDraft(read(), before, message));
    };

    const transcribe = async () => {
      const transcript = await latest().recorder.stopAndTranscribe();
      if (transcript) write(appendDictatedText(read(), transcript));
      focusSoon();
      return transcript !== null;
    };

    return {
      submission,
      focusSoon,
      send: () => submission.submit(),
      /**
       * Handles text that the user typed while the chat was loading: submits the finished prompts, and inserts the
       * remaining text. If the chat already had a draft, submits nothing.
       */
      take(earlyText: TypeAheadText) {
        const draft = read();
        const isAlone = !getStatusFor(draft).hasContent;
        const typed = joinTypeAheadText(earlyText);
        if (typed) write(appendParagraph(draft, typed));
        if (isAlone) submission.submitSoon(earlyText.submittedPrompts);
      },
      stop({ detail }: Pick<MouseEvent, 'detail'>) {
        const isDoubleClick = detail > 1 && submission.isStopGuarded();
        if (isDoubleClick) return;
        latest().props.onCancel?.();
        // The stop button has the focus, but disappears when the turn ends. Moves the focus to the text field.
        focusSoon();
      },
      onKeyDown(press: KeyboardEvent, caret: CaretPlace) {
        if (!['Enter', 'ArrowUp', 'ArrowDown'].includes(press.key)) return;
        const { key, shiftKey, metaKey, ctrlKey, altKey } = press;
        // Ignores Enter while it is held down after sending a prompt, or after opening this chat from the search.
        if (key === 'Enter' && press.repeat && !shiftKey) return press.preventDefault();
        const known = getStatusFor(read());
        const action = getComposerKeyAction(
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
        if (action === null) return;
        if (action === 'older' || action === 'newer') {
          const isOlder = action === 'older';
          const entry = isOlder ? history.older(read()) : history.newer();
          // If the history contains no further prompt, the arrow key moves the cursor as usual.
          if (entry === null) return;
          write(entry, isOlder ? 'start' : 'end');
        }
        press.preventDefault();
        if (action === 'nothing' && known.hasContent && known.sendRefusal) {
          toast(known.sendRefusal, { id: REFUSAL_TOAST_ID });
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
        const hasTranscribed = await transcribe();
        if (hasTranscribed) submission.submit();
      },
    };
  }, [field, hasText, read, write, leave, latest, submitting]);

  const { submission, focusSoon, dictate, take } = actions;
  // This must be a layout effect, so that the draft is stored before the next page reads it.
  useLayoutEffect(() => submission.leave, [submission]);
  useRunOnChange(props.focusRequestKey ?? 0, focusSoon);
  useRunOnChange(props.dictationRequestKey ?? 0, () => void dictate());

  useEffect(() => {
    if (!recorder.isRecording) return;
    return () => {
      // The button that ended the recording has disappeared. If it had the focus, moves the focus to the text field.
      if (document.activeElement === document.body) focusSoon();
    };
  }, [recorder.isRecording, focusSoon]);

  const wantsFocus = useRef(props.autoFocus ?? false);
  const awaitedField = useContext(TypeAheadContext);
  useLayoutEffect(() => {
    const awaited = awaitedField.read();
    const keyboard = awaitedField.keyboard();
    if (keyboard) wantsFocus.current = keyboard === 'here';
    // Whether the text field can get the focus now. It is focused synchronously, so that letters typed while the chat
    // opens aren't lost.
    const mayFocus = document.hasFocus() && !document.querySelector(OPEN_SURFACE);
    if (wantsFocus.current && mayFocus) field.current?.focus();
    if (awaited) take(awaited);
  }, [field, awaitedField, take]);
  useLayoutEffect(
    () =>
      awaitedField.onReturn(() => {
        const typed = awaitedField.read();
        if (typed) take(typed);
        field.current?.focus();
      }),
    [field, awaitedField, take],
  );
  useEffect(() => {
    if (!wantsFocus.current || status.isTextDisabled) return;
    const decide = (isWanted: boolean) => {
      wantsFocus.current = false;
      if (!isWanted || !document.hasFocus()) return;
      const allowedFocus = [document.activeElement, document.body];
      // Focuses the field in the next frame, unless the user has opened a menu or focused something else by then.
      focusSoon(
        () =>
          allowedFocus.includes(document.activeElement) && !document.querySelector(OPEN_SURFACE),
      );
    };
    if (!document.querySelector(OPEN_SURFACE)) {
      return decide(document.activeElement === document.body);
    }
    const listener = new AbortController();
    const onFocus = ({ target }: FocusEvent) => {
      if (target instanceof Element && target.closest(SURFACE)) return;
      listener.abort();
      const isReturning = isFocusBeingRestored();
      // After the dialog has closed, focuses the field immediately, so that no key press reaches another element.
      if (isReturning && !document.querySelector(OPEN_SURFACE)) field.current?.focus();
      decide(isReturning);
    };
    document.addEventListener('focusin', onFocus, { signal: listener.signal });
    return () => listener.abort();
  }, [status.isTextDisabled, field, focusSoon]);

  const files = useComposerFileHandlers({
    isLocked: status.isTextDisabled || !status.takesFiles,
    freeSlots: status.freeSlots,
    draft,
    focusSoon,
    onFilesSelected: props.onFilesSelected,
    onRemoveAttachment: props.onRemoveAttachment,
  });
  return { draft, status, recorder, files, ...actions };
}
