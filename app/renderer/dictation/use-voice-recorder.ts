/*
 * Connects one voice recorder to a component, which renders again when the recorder's state
 * changes. The recorder is created once and canceled on unmount, so that a recording doesn't
 * outlive the component. While a dictation is starting, recording or being transcribed, Escape
 * cancels it.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { toast } from '../kit';
import { cloudApi } from '../services/cloud/cloud-api';
import { getFailureMessage } from '../services/cloud/errors/failure-text';
import { useIsVoiceInputAvailable } from '../services/voice-input-availability';
import {
  createVoiceRecorder,
  isVoiceRecordingSupported,
  type VoiceRecorder,
  type VoiceRecorderState,
} from './voice-recorder';

const createRecorder = () =>
  createVoiceRecorder({
    transcribe: cloudApi.transcribeAudio,
    onFailure: (error) =>
      toast.error(getFailureMessage(error, 'The recording could not be transcribed.')),
  });

/** Records the user's speech and returns it as text. Escape cancels the recording. */
export function useVoiceRecorder(): VoiceRecorderState &
  Omit<VoiceRecorder, 'subscribe' | 'getSnapshot'> & { isOffered: boolean; isSupported: boolean } {
  const [recorder] = useState(createRecorder);
  const state = useSyncExternalStore(recorder.subscribe, recorder.getSnapshot);
  useEffect(() => recorder.cancelRecording, [recorder]);

  const isUnderWay = state.isStarting || state.isRecording || state.isTranscribing;
  useEffect(() => {
    if (!isUnderWay) return;
    const cancel = (press: KeyboardEvent) => {
      if (press.key !== 'Escape') return;
      press.preventDefault();
      press.stopImmediatePropagation();
      recorder.cancelRecording();
    };
    // Listens on the window in the capture phase, so that Escape cancels the recording before
    // handlers further down, such as one that closes a dialog, can see it.
    window.addEventListener('keydown', cancel, { capture: true });
    return () => window.removeEventListener('keydown', cancel, { capture: true });
  }, [isUnderWay, recorder]);

  const { startRecording, stopAndTranscribe, cancelRecording } = recorder;
  const isOffered = useIsVoiceInputAvailable();
  return {
    ...state,
    isOffered,
    isSupported: isVoiceRecordingSupported(),
    // If voice input isn't offered, this returns false without asking for the microphone. Stopping
    // and canceling stay possible if the offer ends during a recording.
    startRecording: async () => (isOffered ? startRecording() : false),
    stopAndTranscribe,
    cancelRecording,
  };
}
