/*
 * Renders the comment field for a text selection, with a button for dictation and one to finish.
 * Typed and dictated text both pass through `change`, which cuts it to `MAX_COMMENT_CHARS` before
 * handing it to the parent, the owner of the comment. The editor creates the recorder and shares
 * it with the dictation button, so that it can refuse to finish while a recording is starting,
 * running or being transcribed.
 */
import { Check, LoaderCircle, Mic, Square } from 'lucide-react';
import type { KeyboardEvent, RefObject } from 'react';
import { truncateText } from '../../../base/common/truncate-text';
import { MAX_COMMENT_CHARS } from '../conversation/pills/selected-text-comment';
import { useVoiceRecorder } from '../dictation/use-voice-recorder';
import { Button, Icon, Textarea } from '../kit';
import { useLatest } from '../kit/use-latest';

export interface SelectionCommentEditorProps {
  textareaRef: RefObject<HTMLTextAreaElement | null>;
  comment: string;
  setComment(comment: string): void;
  invalid: boolean;
  onFinish(): void;
}

function DictationButton({
  recorder,
  onWords,
}: {
  recorder: ReturnType<typeof useVoiceRecorder>;
  onWords(words: string): void;
}) {
  const { isOffered, isSupported, isStarting, isRecording, isTranscribing } = recorder;
  // One button does both jobs: a click while idle starts a recording, and the next one stops it
  // and waits for the transcript. An empty transcript is dropped, which leaves the comment as it
  // was.
  const dictate = async () => {
    if (!isRecording) return void recorder.startRecording();
    const words = await recorder.stopAndTranscribe();
    if (words) onWords(words);
  };
  if (!isOffered) return null;
  const idleIcon = isRecording ? Square : Mic;
  return (
    <Button
      variant="ghost"
      size="icon-xs"
      className="icon-button"
      title={isRecording ? 'Stop recording' : 'Dictate comment'}
      aria-label={isRecording ? 'Stop recording and transcribe' : 'Dictate comment'}
      disabled={!isSupported || isStarting || isTranscribing}
      onClick={dictate}
    >
      <Icon
        icon={isTranscribing ? LoaderCircle : idleIcon}
        size={14}
        className={isTranscribing ? 'is-spinning' : undefined}
      />
    </Button>
  );
}

export function SelectionCommentEditor({
  textareaRef,
  comment,
  setComment,
  invalid,
  onFinish,
}: SelectionCommentEditorProps) {
  const recorder = useVoiceRecorder();
  const isDictating = recorder.isStarting || recorder.isRecording || recorder.isTranscribing;
  // The transcript arrives some time after the click, through the `onWords` of an earlier render.
  // Its captured `comment` could be outdated by then, and using it would discard text typed in the
  // meantime.
  const latestComment = useLatest(comment);
  const change = (text: string) => setComment(truncateText(text, MAX_COMMENT_CHARS));
  // The disabled button doesn't stop the Enter key, which also ends up here, so the check is
  // needed in this place too.
  const finish = () => {
    if (!isDictating) onFinish();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey) return;
    event.preventDefault();
    finish();
  };
  return (
    <>
      <Textarea
        ref={textareaRef}
        rows={1}
        className="u-selection-bubble__input"
        placeholder="Add an optional comment…"
        aria-label="Annotation comment"
        aria-invalid={invalid}
        value={comment}
        onChange={(event) => change(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <DictationButton
        recorder={recorder}
        onWords={(words) => {
          // "Fix this " and "now" become "Fix this now". A comment of nothing but spaces counts as
          // empty, so the words then get no leading space.
          const before = latestComment().trimEnd();
          change(before ? `${before} ${words}` : words);
        }}
      />
      <Button
        size="icon-xs"
        title="Finish comment"
        aria-label="Finish annotation comment"
        disabled={isDictating}
        onClick={finish}
      >
        <Icon icon={Check} size={14} />
      </Button>
    </>
  );
}
