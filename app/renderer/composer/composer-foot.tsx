/*
 * Renders the composer's icon buttons for attaching files, voice input, sending and stopping. They
 * all go through `FootButton`, which takes a title and an optional reason and disables the button
 * exactly when a reason is given, unless a caller overrides it. The reasons are derived from the
 * props on each render, so no button keeps a disabled state of its own.
 */
import { LoaderCircle, Mic } from 'lucide-react';
import type { ComponentProps, MouseEvent, ReactNode } from 'react';
import type { useVoiceRecorder } from '../dictation/use-voice-recorder';
import { ArrowUpIcon, Button, classNames, Icon, PlusIcon, useAnimatedIconHover } from '../kit';
import type { ComposerFacts } from './composer-facts';
import { attachWords, type ControlWords, stopWords, voiceWords } from './composer-words';

/**
 * `title` is removed from the button's props so that `words` is the only source of the tooltip and
 * of the reason beside it.
 */
type FootButtonProps = Omit<ComponentProps<typeof Button>, 'title'> & {
  words: ControlWords;
  label?: string;
};

/**
 * Without a `label`, the title also serves as the accessible name. Voice input passes a fixed
 * label, so its name doesn't depend on the current title.
 */
function FootButton({
  words: { title, disabledReason },
  label = title,
  ...props
}: FootButtonProps) {
  // The order of the props matters: those from the caller come after the defaults and can override
  // them, while `className` comes last so that it's combined with "icon-button" instead of
  // replacing it.
  return (
    <Button
      variant="ghost"
      size="icon-sm"
      title={title}
      aria-label={label}
      disabled={disabledReason !== undefined}
      disabledReason={disabledReason}
      {...props}
      className={classNames('icon-button', props.className)}
    />
  );
}

export function AttachButton({ facts, onClick }: { facts: ComposerFacts; onClick(): void }) {
  const { ref, hoverProps } = useAnimatedIconHover();
  return (
    <FootButton words={attachWords(facts)} onClick={onClick} {...hoverProps}>
      <PlusIcon ref={ref} />
    </FootButton>
  );
}

export function VoiceButton({
  facts,
  recorder,
}: {
  facts: ComposerFacts;
  recorder: ReturnType<typeof useVoiceRecorder>;
}) {
  // Both phases show the same spinner; the microphone returns once neither applies.
  const isWaiting = recorder.isStarting || recorder.isTranscribing;
  return (
    <FootButton
      words={voiceWords(facts, recorder)}
      label="Voice input"
      onClick={() => void recorder.startRecording()}
    >
      {isWaiting ? <Icon icon={LoaderCircle} className="is-spinning" /> : <Icon icon={Mic} />}
    </FootButton>
  );
}

export function SendButton({
  facts,
  isThinking,
  onClick,
}: {
  facts: ComposerFacts;
  isThinking: boolean;
  onClick(): void;
}) {
  const { ref, hoverProps } = useAnimatedIconHover();
  const { sendRefusal: disabledReason } = facts;
  // Thinking takes precedence: the button then looks like a stop button even if sending is
  // refused. Otherwise "is-ready" appears only without a refusal.
  const look = isThinking ? 'is-stop' : disabledReason === undefined && 'is-ready';
  // Cancelling the mouse-down event keeps the browser from moving the focus out of the text field;
  // the click still arrives.
  return (
    <FootButton
      words={{ title: 'Send message', disabledReason }}
      className={classNames('u-prompt__send', look)}
      // The next prompt can be written at once.
      onMouseDown={(event) => event.preventDefault()}
      onClick={onClick}
      {...hoverProps}
    >
      <ArrowUpIcon ref={ref} />
    </FootButton>
  );
}

export function StopButton({
  isStopping,
  isThinking,
  onClick,
}: {
  isStopping: boolean;
  isThinking: boolean;
  onClick(event: MouseEvent): void;
}): ReactNode {
  return (
    <FootButton
      words={stopWords({ isStopping, isThinking })}
      className="u-prompt__send u-prompt__stop is-stop"
      onClick={onClick}
    >
      {isStopping ? (
        <Icon icon={LoaderCircle} className="is-spinning" />
      ) : (
        <span className="u-prompt__stop-glyph" />
      )}
    </FootButton>
  );
}
