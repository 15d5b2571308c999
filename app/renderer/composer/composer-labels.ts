/*
 * Chooses the wording of the composer from its status, together with the state of the recorder or
 * of the running turn. Each function tests its cases in order and the first match wins, so moving
 * a check changes which text the user sees.
 */
import { getLabelsForOperatingSystem } from '../services/platform/system-terms';
import { type ComposerStatus, MAX_ATTACHMENTS } from './composer-facts';

/** The texts of the composer: its placeholder, and the title of each control with the reason why it is disabled. */

export interface ControlLabel {
  title: string;
  /**
   * Left out or undefined when the control can be used.
   */
  disabledReason?: string;
}

export function getComposerPlaceholder(
  status: ComposerStatus,
  { isDragging, placeholderText }: { isDragging: boolean; placeholderText?: string },
): string {
  if (isDragging) return 'Drop files here...';
  if (status.isTextDisabled) return 'Waiting for chat...';
  // A text from the caller replaces the hints about queueing and steering, but not those for
  // dragging or a locked field.
  if (placeholderText) return placeholderText;
  if (status.isTurnRunning && status.takesSteers) {
    // The hint serves only as a flag here. It's set when a turn is running and ready attachments
    // exist, which also rules out `canSteer`, so without this check the text would be just "Enter
    // to queue".
    if (status.steerAttachmentHint) return 'Enter to queue • attachments cannot be steered yet';
    return status.canSteer
      ? `Enter to queue • ${getLabelsForOperatingSystem().shortcut('Enter')} to steer`
      : 'Enter to queue';
  }
  return status.hasReadyAttachments ? 'Add a message (optional)' : 'How can I help you today?';
}

export function getAttachButtonLabel(status: ComposerStatus): ControlLabel {
  const { isTextDisabled, takesFiles, freeSlots } = status;
  if (isTextDisabled || !takesFiles) {
    return {
      title: 'Local tools are not ready',
      disabledReason: 'Connect the runtime before adding attachments.',
    };
  }
  // With 19 attachments one slot is free and the button works; with 20 or more, `freeSlots` is 0.
  if (freeSlots > 0) return { title: 'Attach file' };
  return {
    title: `Maximum ${MAX_ATTACHMENTS} attachments`,
    disabledReason: `Remove an attachment first. The limit is ${MAX_ATTACHMENTS}.`,
  };
}

export function getVoiceButtonLabel(
  { lockedReason }: ComposerStatus,
  recorder: { isSupported: boolean; isStarting: boolean; isTranscribing: boolean },
): ControlLabel {
  const title = recorder.isTranscribing ? 'Transcribing…' : 'Voice input';
  // Ordered by priority: an unsupported device is named before a locked field, and both before the
  // recorder's passing states. Reasons that don't apply are false or undefined, and `find` skips
  // them.
  const reasons = [
    !recorder.isSupported && 'Voice input is not supported on this device.',
    lockedReason,
    recorder.isStarting && 'The microphone is starting.',
    recorder.isTranscribing && 'The previous recording is being transcribed.',
  ];
  return { title, disabledReason: reasons.find(Boolean) || undefined };
}

export function getStopButtonLabel(turn: {
  isStopping: boolean;
  isThinking: boolean;
}): ControlLabel {
  // Checked first, so that a turn that is already stopping can't be stopped again, whether it's
  // thinking or not.
  if (turn.isStopping) {
    return { title: 'Stopping…', disabledReason: 'The current task is already stopping.' };
  }
  return { title: turn.isThinking ? 'Stop generating' : 'Stop' };
}
