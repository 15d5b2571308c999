/*
 * Provides the icon buttons of the composer. Each takes its title and disabled reason as
 * `ControlLabel` words and passes them to `ComposerButton`, which derives the disabled state from
 * the reason, so a disabled button can explain itself.
 */
import { LoaderCircle, Mic } from 'lucide-react';
import type { ComponentProps, MouseEvent, ReactNode } from 'react';
import type { useVoiceRecorder } from '../dictation/use-voice-recorder';
import { ArrowUpIcon, Button, classNames, Icon, PlusIcon, useAnimatedIconHover } from '../kit';
import type { ComposerStatus } from './composer-facts';
import {
  type ControlLabel,
  getAttachButtonLabel,
  getStopButtonLabel,
  getVoiceButtonLabel,
} from './composer-labels';

/**
 * `title` is omitted because it comes from `words`. `label` is for buttons whose accessible name
 * must differ from the tooltip.
 */
type ComposerButtonProps = Omit<ComponentProps<typeof Button>, 'title'> & {
  words: ControlLabel;
  label?: string;
};

function ComposerButton({
  words: { title, disabledReason },
  label = title,
  ...props
}: ComposerButtonProps) {
  // The remaining properties are spread after the defaults and can override them. `className`
  // comes last so that a caller's class is added to “icon-button” instead of replacing it.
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

export function AttachButton({ status, onClick }: { status: ComposerStatus; onClick(): void }) {
  const { ref, hoverProps } = useAnimatedIconHover();
  return (
    <ComposerButton words={getAttachButtonLabel(status)} onClick={onClick} {...hoverProps}>
      <PlusIcon ref={ref} />
    </ComposerButton>
  );
}

export function VoiceButton({
  status,
  recorder,
}: {
  status: ComposerStatus;
  recorder: ReturnType<typeof useVoiceRecorder>;
}) {
  // Both starting the recorder and transcribing show the spinner in place of the microphone.
  const isWaiting = recorder.isStarting || recorder.isTranscribing;
  return (
    <ComposerButton
      words={getVoiceButtonLabel(status, recorder)}
      label="Voice input"
      onClick={() => void recorder.startRecording()}
    >
      {isWaiting ? <Icon icon={LoaderCircle} className="is-spinning" /> : <Icon icon={Mic} />}
    </ComposerButton>
  );
}

export function SendButton({
  status,
  isThinking,
  onClick,
}: {
  status: ComposerStatus;
  isThinking: boolean;
  onClick(): void;
}) {
  const { ref, hoverProps } = useAnimatedIconHover();
  const { sendRefusal: disabledReason } = status;
  // While thinking, the button gets “is-stop” even if sending is possible. Otherwise “is-ready”
  // appears as long as there is no refusal.
  const className = isThinking ? 'is-stop' : disabledReason === undefined && 'is-ready';
  return (
    <ComposerButton
      words={{ title: 'Send message', disabledReason }}
      className={classNames('u-prompt__send', className)}
      // Keeps the focus in the text field, so that the user can write the next prompt at once.
      onMouseDown={(event) => event.preventDefault()}
      onClick={onClick}
      {...hoverProps}
    >
      <ArrowUpIcon ref={ref} />
    </ComposerButton>
  );
}

export function StopButton({
  isStopping,
  isThinking,
  onClick,
}: {
  isStopping: boolean;
  isThinking: boolean;
  /**
   * The event is passed on because its click count tells a deliberate click from the second half
   * of a double click on “Send”.
   */
  onClick(event: MouseEvent): void;
}): ReactNode {
  return (
    <ComposerButton
      words={getStopButtonLabel({ isStopping, isThinking })}
      className="u-prompt__send u-prompt__stop is-stop"
      onClick={onClick}
    >
      {isStopping ? (
        <Icon icon={LoaderCircle} className="is-spinning" />
      ) : (
        <span className="u-prompt__stop-glyph" />
      )}
    </ComposerButton>
  );
}
