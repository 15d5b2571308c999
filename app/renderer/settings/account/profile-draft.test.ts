/*
 * Tests editing, saving and choosing a picture with a stubbed cloud service that echoes the
 * changes it receives. Tests replace or delay the service's answer to create failures and edits
 * that overlap with a save. Timers are faked by default, so the time for which “Saved” is shown
 * can be stepped through exactly.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createServiceResponse, stubCloudService } from '../../services/cloud/service-fixture';
import { authSession } from '../../services/session/auth-session';
import { createSessionSnapshot, SIGNED_OUT } from '../../services/session/session-fixture';
import { createProfileDraft } from './profile-draft';

const ADA = { id: 'ada', display_name: 'Ada', primary_email: 'ada@example.com' };
let answer: (changes: object) => unknown;
let sent: ReturnType<typeof stubCloudService>['sent'];

beforeEach(() => {
  vi.useFakeTimers();
  answer = (changes) => ({ user: { ...ADA, ...changes } });
  // Looks up `answer` at each request instead of passing it directly, so that a test can replace
  // it later.
  ({ sent } = stubCloudService(({ body }) => answer(body as object)));
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** Delays the service's next responses until the returned function is called. */
function delayAnswers() {
  let arrive = () => {};
  const arrival = new Promise<void>((resolve) => {
    arrive = resolve;
  });
  // Kept in a constant because `answer` is about to be replaced. Calling `answer` inside the new
  // function would make it call itself.
  const former = answer;
  answer = async (changes) => {
    await arrival;
    return former(changes);
  };
  return arrive;
}

it('keeps fields that were edited during a save, and shows “Saved” for two seconds', async () => {
  const draft = createProfileDraft(ADA);
  authSession.subscribe(({ user }) => user && draft.follow(user));
  draft.edit({ name: ' Ada L. ', profession: 'Designer' });
  const arrive = delayAnswers();
  const saved = draft.save();
  // The request must be on its way before the next edit, or “Founder” would be part of what is
  // saved.
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  draft.edit({ profession: 'Founder' });
  arrive();
  await saved;
  expect(sent[0]?.body).toEqual({ display_name: 'Ada L.', profession: 'Designer' });
  // The shown name still equals the text that was sent, “ Ada L. ”, so it takes on the stored “Ada
  // L.”. “Founder” equals neither the old record nor the sent “Designer”, so it counts as a new
  // edit and stays.
  expect(draft.getSnapshot()).toMatchObject({
    record: { name: 'Ada L.', profession: 'Designer' },
    fields: { name: 'Ada L.', profession: 'Founder' },
    isSaved: true,
  });
  vi.advanceTimersByTime(1999);
  expect(draft.getSnapshot().isSaved).toBe(true);
  vi.advanceTimersByTime(1);
  expect(draft.getSnapshot().isSaved).toBe(false);
});

it('shows why saving failed, and can save the same changes again', async () => {
  const draft = createProfileDraft(ADA);
  draft.edit({ name: '   ' });
  const former = answer;
  answer = () => createServiceResponse({ error: { message: 'Not now.' } }, 503);
  await draft.save();
  expect(draft.getSnapshot()).toMatchObject({
    fields: { name: '   ' },
    error: 'Not now.',
    isSaveRefused: true,
    isSaving: false,
  });
  answer = former;
  await draft.save();
  // The failed save left the record at “Ada”, so the blank name still counts as a change and is
  // sent as null. Without a display name, the part of the email address before the @ is shown.
  expect(sent.at(-1)?.body).toMatchObject({ display_name: null });
  expect(draft.getSnapshot()).toMatchObject({ fields: { name: 'ada' }, error: null });
});

it('saving the profile does not sign the user in again if they have signed out in the meantime', async () => {
  const draft = createProfileDraft(ADA);
  const arrive = delayAnswers();
  const saved = draft.save();
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  // Signs out while the response is outstanding. The user contained in that response must not end
  // up in the session.
  authSession.applyDesktopSessionSnapshot(createSessionSnapshot(SIGNED_OUT));
  arrive();
  await saved;
  expect(authSession.getState()).toMatchObject({ user: null, status: 'unauthenticated' });
});

it('the profile settings refuse pictures of more than 350 KB', async () => {
  vi.useRealTimers();
  const draft = createProfileDraft(ADA);
  const picture = (size: number) =>
    new File([new Uint8Array(size)], 'a.png', { type: 'image/png' });
  await draft.choosePicture(picture(350_000));
  const { fields } = draft.getSnapshot();
  // The picture consists of zero bytes, and base64 turns three of them into “AAAA”.
  expect(fields.picture).toMatch(/^data:image\/png;base64,AAAA/);
  // One byte above the limit, which itself is still accepted. The picture chosen before stays in
  // the fields.
  await draft.choosePicture(picture(350_001));
  expect(draft.getSnapshot()).toMatchObject({ fields, error: 'Choose an image under 350 KB.' });
});
