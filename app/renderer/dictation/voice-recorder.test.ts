import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createVoiceRecorder } from './voice-recorder';

/** A microphone that is granted when a test says so. */
class StandInRecorder extends EventTarget {
  static isTypeSupported = () => true;
  state = 'inactive';
  mimeType = 'audio/webm';
  start() {
    this.state = 'recording';
  }
  stop() {
    this.state = 'inactive';
    const data = new Blob(['speech']);
    this.dispatchEvent(Object.assign(new Event('dataavailable'), { data }));
    this.dispatchEvent(new Event('stop'));
  }
}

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

it('turns what was said into text, once for all who ask', async () => {
  const recorder = await recording();
  const answers = Promise.all([recorder.stopAndTranscribe(), recorder.stopAndTranscribe()]);
  expect(recorder.getSnapshot().isTranscribing).toBe(true);
  expect(await recorder.startRecording()).toBe(false);
  expect(await answers).toEqual(['hello', 'hello']);
  expect(transcribe).toHaveBeenCalledOnce();
  expect(stopTrack).toHaveBeenCalled();
  expect(recorder.getSnapshot().isTranscribing).toBe(false);
});

it('lets go of a microphone that is granted after the wish was taken back', async () => {
  const recorder = create();
  const started = recorder.startRecording();
  recorder.cancelRecording();
  grant();
  expect(await started).toBe(false);
  expect(stopTrack).toHaveBeenCalledOnce();
  expect(recorder.getSnapshot()).toMatchObject({ isRecording: false, isStarting: false });
});

it('drops the text of a recording that was cancelled', async () => {
  const recorder = await recording();
  transcribe.mockImplementation(
    (_, signal: AbortSignal) =>
      new Promise((_resolve, reject) => {
        signal.addEventListener('abort', () => reject(signal.reason));
      }),
  );
  const answer = recorder.stopAndTranscribe();
  await vi.waitFor(() => expect(transcribe).toHaveBeenCalled());
  recorder.cancelRecording();
  expect(await answer).toBeNull();
  expect(onFailure).not.toHaveBeenCalled();
  expect(recorder.getSnapshot()).toMatchObject({ isTranscribing: false, elapsedMs: 0 });
});

it('tells when the service gives no text', async () => {
  const recorder = await recording();
  const refusal = new Error('Speech to text is not available here.');
  transcribe.mockRejectedValue(refusal);
  expect(await recorder.stopAndTranscribe()).toBeNull();
  expect(onFailure).toHaveBeenCalledWith(refusal);
});

it('tells when there is no microphone', async () => {
  const getUserMedia = () => Promise.reject(new DOMException('Not found', 'NotFoundError'));
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia } });
  const recorder = create();
  expect(await recorder.startRecording()).toBe(false);
  expect(onFailure).toHaveBeenCalledOnce();
  expect(recorder.getSnapshot().isStarting).toBe(false);
});
