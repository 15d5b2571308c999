/*
 * Shows a running recording with its duration and volume, and offers to cancel it, stop it or send
 * it. It keeps no state of its own: the duration and the audio node come in as props, and the
 * buttons call back to the parent, which decides what stopping and sending do.
 */
import { Square, X } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { ArrowUpIcon, Button, Icon, IconButton } from '../kit';
import { VoiceSignalWave } from './voice-signal-wave';
import './dictation.css';

/**
 * Formats whole minutes and seconds and drops the rest: 65,900 ms are 65 full seconds, which gives
 * 01:05. There are no hours, so 3,600,000 ms give 60:00.
 */
export function formatRecordingDuration(elapsedMs: number): string {
  const seconds = Math.floor(elapsedMs / 1000);
  const parts = [Math.floor(seconds / 60), seconds % 60];
  return parts.map((part) => String(part).padStart(2, '0')).join(':');
}

export interface VoiceRecordingBarProps {
  /**
   * Null if the volume can't be measured. The wave then stays at its quiet level.
   */
  analyser: AnalyserNode | null;
  elapsedMs: number;
  isSendDisabled: boolean;
  onCancel(): void;
  onStop(): void;
  onSend(): void;
}

/** The bar at the bottom of the composer during a recording. */
export function VoiceRecordingBar(props: VoiceRecordingBarProps) {
  const duration = formatRecordingDuration(props.elapsedMs);
  const stop = useRef<HTMLButtonElement>(null);
  // Runs when the bar appears, not on later renders. A focus that is already elsewhere stays
  // there.
  useEffect(() => {
    // Focuses the stop button, because the button that started the recording had the focus, but has been removed.
    if (document.activeElement === document.body) stop.current?.focus();
  }, []);
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is only meant for forms
    <div className="voice-recording-bar" role="group" aria-label="Voice recording">
      <IconButton icon={X} size={16} title="Cancel dictation" onClick={props.onCancel} />
      <span
        className="voice-recording-bar__duration"
        role="timer"
        aria-label={`Recording duration ${duration}`}
      >
        {duration}
      </span>
      <VoiceSignalWave analyser={props.analyser} />
      <Button
        ref={stop}
        variant="ghost"
        size="icon-sm"
        className="icon-button"
        title="Stop recording"
        aria-label="Stop recording"
        onClick={props.onStop}
      >
        <Icon icon={Square} size={14} />
      </Button>
      <Button
        size="icon-sm"
        className="u-prompt__send is-ready"
        title="Send recording"
        aria-label="Send recording"
        disabled={props.isSendDisabled}
        disabledReason="Sending is unavailable right now."
        onClick={props.onSend}
      >
        <ArrowUpIcon />
      </Button>
    </div>
  );
}
