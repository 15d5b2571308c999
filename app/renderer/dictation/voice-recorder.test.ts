/*
 * Runs the voice recorder with a simulated browser recorder and a microphone that is granted when
 * a test calls `grant`. The `recording` helper brings a recorder to the point where it is
 * recording, and tests then stop it, cancel it or let the transcription fail. They check the
 * returned text, the published state, the calls of `onFailure` and the release of the microphone.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createVoiceRecorder } from './voice-recorder';

/** Replaces the browser's recorder. The tests decide when access to the microphone is granted. */
class StandInRecorder extends EventTarget {
  static isTypeSupported = () => true;
  state = 'inactive';
  mimeType = 'audio/webm';
  start() {
    this.state = 'recording';
  }
  stop() {
    this.state = 'inactive';
    // Like the browser, this delivers the last audio before the stop event. In the other order,
    // the recording would be put together without it and be empty.
    const data = new Blob(['speech']);
    this.dispatchEvent(Object.assign(new Event('dataavailable'), { data }));
    this.dispatchEvent(new Event('stop'));
  }
}

/**
 * These mocks are shared by the tests. Their calls and answers are reset after each test, so that
 * counts such as `toHaveBeenCalledOnce` cover one test.
 */
const stopTrack = vi.fn();
let grant: () => void;
const transcribe = vi.fn();
const onFailure = vi.fn();

beforeEach(() => {
  vi.stubGlobal('MediaRecorder', StandInRecorder);
  const microphone = new Promise((resolve) => {
    grant = () => resolve({ getTracks: () => [{ stop: stopTrack }] });
  });
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia: () => microphone } });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // The spaces show that the recorder trims the text.
  transcribe.mockResolvedValue({ text: ' hello ' });
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  vi.resetAllMocks();
});

const create = () => createVoiceRecorder({ transcribe, onFailure });

async function recording() {
  const recorder = create();
  const started = recorder.startRecording();
  grant();
  expect(await started).toBe(true);
  expect(recorder.getSnapshot()).toMatchObject({ isRecording: true, isStarting: false });
  return recorder;
}

it('transcribes a recording once, even if the text is requested twice', async () => {
  const recorder = await recording();
  // Both calls are made before the first has finished, so they must share one transcription.
  // Starting again fails until it is done.
  const answers = Promise.all([recorder.stopAndTranscribe(), recorder.stopAndTranscribe()]);
  expect(recorder.getSnapshot().isTranscribing).toBe(true);
  expect(await recorder.startRecording()).toBe(false);
  expect(await answers).toEqual(['hello', 'hello']);
  expect(transcribe).toHaveBeenCalledOnce();
  expect(stopTrack).toHaveBeenCalled();
  expect(recorder.getSnapshot().isTranscribing).toBe(false);
});

it('releases a microphone that is granted after the recording was canceled', async () => {
  const recorder = create();
  const started = recorder.startRecording();
  recorder.cancelRecording();
  grant();
  expect(await started).toBe(false);
  expect(stopTrack).toHaveBeenCalledOnce();
  expect(recorder.getSnapshot()).toMatchObject({ isRecording: false, isStarting: false });
});

it('discards the text of a canceled recording', async () => {
  const recorder = await recording();
  // Stays pending until the signal is aborted and then rejects, as a canceled request does.
  transcribe.mockImplementation(
    (_, signal: AbortSignal) =>
      new Promise((_resolve, reject) => {
        signal.addEventListener('abort', () => reject(signal.reason));
      }),
  );
  const answer = recorder.stopAndTranscribe();
  // Waits until the request is under way, because canceling earlier would end the dictation before
  // `transcribe` is called.
  await vi.waitFor(() => expect(transcribe).toHaveBeenCalled());
  recorder.cancelRecording();
  expect(await answer).toBeNull();
  expect(onFailure).not.toHaveBeenCalled();
  expect(recorder.getSnapshot()).toMatchObject({ isTranscribing: false, elapsedMs: 0 });
});

it('the voice recorder calls onFailure if the recording can’t be transcribed', async () => {
  const recorder = await recording();
  const refusal = new Error('Speech to text is not available here.');
  transcribe.mockRejectedValue(refusal);
  expect(await recorder.stopAndTranscribe()).toBeNull();
  expect(onFailure).toHaveBeenCalledWith(refusal);
});

it('reports a missing microphone', async () => {
  const getUserMedia = () => Promise.reject(new DOMException('Not found', 'NotFoundError'));
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia } });
  const recorder = create();
  expect(await recorder.startRecording()).toBe(false);
  expect(onFailure).toHaveBeenCalledOnce();
  expect(recorder.getSnapshot().isStarting).toBe(false);
});
