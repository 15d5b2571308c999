/*
 * Records the microphone and has the audio transcribed, while a snapshot store tells subscribers
 * how far this has come. The variable `take` holds the one dictation in progress and blocks a
 * second start until it has failed, been canceled or been transcribed. `startRecording` gives the
 * take a recorder, and `stopAndTranscribe` ends the recording, releases the microphone and passes
 * the audio to `transcribe`. Canceling sets `take` to null at once, so steps that continue after
 * an await compare their own take with it, or check its signal, to find out whether they still
 * count.
 */
import { CleanUps } from '../../../base/common/clean-ups';
import { createSnapshotStore, type SnapshotStore } from '../services/snapshot-store';

export interface VoiceRecorderState {
  /** The audio node that measures the volume. Null if the browser doesn't support this. */
  analyser: AnalyserNode | null;
  elapsedMs: number;
  isRecording: boolean;
  isStarting: boolean;
  isTranscribing: boolean;
}

export interface VoiceRecorder extends Pick<SnapshotStore<VoiceRecorderState>, 'subscribe'> {
  getSnapshot(): VoiceRecorderState;
  /** Starts recording. Returns false if the microphone isn't available, or if a recording is already in progress. */
  startRecording(): Promise<boolean>;
  /** Returns the text of the recording, or null if there is none. */
  stopAndTranscribe(): Promise<string | null>;
  cancelRecording(): void;
}

export interface Transcription {
  transcribe(recording: Blob, signal: AbortSignal): Promise<{ text: string }>;
  /** Called if recording or transcribing has failed. */
  onFailure(error: unknown): void;
}

/**
 * A dictation, from the click that starts it until its text is available. All results are ignored once it is canceled.
 */
interface Take {
  signal: AbortSignal;
  cancel(): void;
  /**
   * Null until recording has begun. Until then, `stopAndTranscribe` returns null.
   */
  recorder: MediaRecorder | null;
  chunks: Blob[];
  /**
   * What has to be undone to release the microphone: its tracks, the audio context and the timer.
   */
  microphone: CleanUps;
  /**
   * Set by the first request for the text and shared by later ones.
   */
  transcript: Promise<string | null> | null;
}

const IDLE: VoiceRecorderState = {
  analyser: null,
  elapsedMs: 0,
  isRecording: false,
  isStarting: false,
  isTranscribing: false,
};
const NO_MICROPHONE =
  'The microphone could not be started. Check that it is connected and that Vostrel may use it.';
const PREFERRED_TYPE = 'audio/webm;codecs=opus';
/**
 * The length of an audio chunk, and also the interval at which `elapsedMs` is updated.
 */
const SLICE_MS = 250;

export const isVoiceRecordingSupported = (): boolean =>
  typeof MediaRecorder !== 'undefined' && Boolean(navigator.mediaDevices?.getUserMedia);

function analyse(stream: MediaStream, cleanUps: CleanUps): AnalyserNode | null {
  if (typeof AudioContext === 'undefined') return null;
  const context = new AudioContext();
  // Closing a context that is already closed would reject, so its state is checked first.
  cleanUps.add(() => void (context.state !== 'closed' && context.close()));
  const source = context.createMediaStreamSource(stream);
  const analyser = context.createAnalyser();
  analyser.fftSize = 256;
  analyser.smoothingTimeConstant = 0.72;
  source.connect(analyser);
  cleanUps.add(() => source.disconnect());
  return analyser;
}

/**
 * Stops the recording and returns its audio. Returns null if the dictation was canceled, or if nothing was recorded.
 */
function endOfRecording({ recorder, chunks, signal }: Take): Promise<Blob | null> {
  return new Promise((resolve, reject) => {
    if (!recorder) return resolve(null);
    const finish = () => resolve(new Blob(chunks, { type: recorder.mimeType || 'audio/webm' }));
    // The abort also removes the two listeners below, so without this the promise could stay
    // pending after a cancellation.
    signal.addEventListener('abort', () => resolve(null));
    recorder.addEventListener('error', reject, { signal });
    recorder.addEventListener('stop', finish, { signal });
    // If the recorder has already stopped by itself, for example because the microphone was unplugged, finish with the
    // recording so far.
    if (recorder.state === 'inactive') finish();
    else recorder.stop();
  });
}

export function createVoiceRecorder({ transcribe, onFailure }: Transcription): VoiceRecorder {
  const store = createSnapshotStore(IDLE);
  const change = (changes: Partial<VoiceRecorderState>) =>
    store.publish((state) => ({ ...state, ...changes }));
  let take: Take | null = null;

  function beginTake(): Take {
    const cancellation = new AbortController();
    const microphone = new CleanUps();
    return {
      signal: cancellation.signal,
      cancel: () => cancellation.abort(),
      recorder: null,
      chunks: [],
      microphone,
      transcript: null,
    };
  }

  async function record(current: Take): Promise<void> {
    const { microphone, chunks, signal } = current;
    const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
    // Registered before the check for a cancellation, so that a microphone granted too late is
    // released as well.
    microphone.add(() => {
      for (const track of stream.getTracks()) track.stop();
    });
    if (signal.aborted) return;
    const isPreferred = MediaRecorder.isTypeSupported(PREFERRED_TYPE);
    const recorder = new MediaRecorder(stream, isPreferred ? { mimeType: PREFERRED_TYPE } : {});
    recorder.addEventListener('dataavailable', ({ data }) => data.size > 0 && chunks.push(data), {
      signal,
    });
    const analyser = analyse(stream, microphone);
    microphone.add(() => change({ analyser: null }));
    recorder.start(SLICE_MS);
    const startedAt = Date.now();
    const tick = () => change({ elapsedMs: Date.now() - startedAt });
    const timer = setInterval(tick, SLICE_MS);
    // On release, `tick` runs once more, so that the state has the final duration and not that of
    // the last interval.
    microphone.add(tick, () => clearInterval(timer));
    current.recorder = recorder;
    change({ analyser, elapsedMs: 0, isRecording: true });
  }

  async function transcriptOf(current: Take): Promise<string | null> {
    const { microphone, signal } = current;
    change({ isRecording: false, isTranscribing: true });
    try {
      // Releases the microphone as soon as the audio is complete, before the transcription, which
      // may take a while.
      const recording = await endOfRecording(current).finally(microphone.run);
      if (!recording?.size) return null;
      const { text } = await transcribe(recording, signal).catch((error) => {
        if (!signal.aborted) {
          console.error('[Voice] Transcription error:', error);
          onFailure(error);
        }
        // Becomes null below, as does a text that consists of spaces.
        return { text: '' };
      });
      return signal.aborted ? null : text.trim() || null;
    } catch (error) {
      console.error('[Voice] Recording error:', error);
      return null;
    } finally {
      // After a cancellation, `take` is null or already a newer dictation, whose state must not be
      // changed.
      if (take === current) {
        take = null;
        change({ isTranscribing: false });
      }
    }
  }

  return {
    subscribe: store.subscribe,
    getSnapshot: store.getSnapshot,
    async startRecording() {
      if (take || !isVoiceRecordingSupported()) return false;
      const current = beginTake();
      take = current;
      change({ isStarting: true });
      try {
        await record(current);
      } catch (error) {
        if (take === current) {
          console.error('[Voice] Failed to start recording:', error);
          onFailure(new Error(NO_MICROPHONE, { cause: error }));
          take = null;
        }
      }
      if (take === current) {
        change({ isStarting: false });
        return true;
      }
      // The start has failed or was canceled, so whatever was already set up is undone.
      current.microphone.run();
      // If a newer dictation has begun in the meantime, `isStarting` belongs to it.
      if (!take) change({ isStarting: false });
      return false;
    },
    async stopAndTranscribe() {
      if (!take?.recorder) return null;
      take.transcript ??= transcriptOf(take);
      return take.transcript;
    },
    cancelRecording() {
      if (!take) return;
      const { cancel, recorder, microphone } = take;
      take = null;
      // Aborts before the recorder is stopped, so that its last events no longer count.
      cancel();
      microphone.run();
      if (recorder && recorder.state !== 'inactive') recorder.stop();
      // Comes last, because releasing the microphone can still publish the elapsed time.
      store.publish(IDLE);
    },
  };
}
