import { beforeEach, describe, expect, it } from 'vitest';
import { createFakeDesktopShell } from '../../../../shell/fake';
import type { FakeGuest, FakePage } from '../../../../shell/fake/contents';
import { FakeImage } from '../../../../shell/fake/images';
import type { BrowserAnnotationResult } from '../../contract/annotations';
import { BrowserAnnotationService } from './annotation-service';

const viewport = { width: 1000, height: 800 };
const target = (id: string, rect = { x: 100, y: 100, width: 200, height: 100 }) => ({
  kind: 'region',
  id,
  rect,
  documentRect: rect,
});

let host: FakePage;
let guest: FakeGuest;
let service: BrowserAnnotationService;

beforeEach(async () => {
  host = createFakeDesktopShell().windows.create({ title: '', width: 1200, height: 800 }).contents;
  guest = host.attachGuest({ partition: 'p' }) as FakeGuest;
  service = new BrowserAnnotationService({ resolveActiveGuest: async () => guest });
  service.followGuest('w', 't', guest, 'registered');
  await guest.load('https://ada:secret@shop.example/cart?token=1#end');
  guest.picture = new FakeImage({ width: 2000, height: 1600 });
});

const nextTick = () => new Promise((resolve) => setImmediate(resolve));
const request = (changes = {}) => ({
  workspaceId: 'w',
  tabId: 't',
  modeId: 'm',
  revision: 0,
  theme: 'dark',
  maxTargets: 3,
  targets: [],
  ...changes,
});
/** Requests an annotation, and waits until the page has received the state for its overlay. */
async function pick(changes = {}) {
  const answer = service.pick(host, request(changes));
  await nextTick();
  return { answer };
}
const getMessages = (name: string) =>
  guest.sent
    .filter(({ channel }) => channel.endsWith(`guest:${name}`))
    .map(({ args }) => args[0] as { sessionId: string; targets: unknown[] });
const submit = (changes = {}) =>
  service.receiveSubmission(guest, {
    sessionId: getMessages('start').at(-1)?.sessionId,
    target: target('a'),
    viewport,
    ...changes,
  });

describe('an annotation', () => {
  it('contains its position and screenshot, and can be changed and deleted', async () => {
    let { answer } = await pick();
    submit({ comment: 'Green' });
    const made = (await answer) as BrowserAnnotationResult;
    expect(made).toMatchObject({
      page: { url: 'https://shop.example/cart', title: null, viewport },
      action: 'create',
      comment: 'Green',
      target: { id: 'a' },
      screenshot: expect.stringMatching(/^data:image\/png;base64,/),
    });
    const targets = [{ source: made.source, target: made.target, comment: 'Green' }];
    const { documentId: expectedDocumentId } = made.source;
    expect(await (await pick({ revision: 1, targets })).answer).toBeNull();

    ({ answer } = await pick({ revision: 1, targets, expectedDocumentId }));
    expect(getMessages('start').at(-1)).toMatchObject({
      targets: [made.target],
      comments: { a: 'Green' },
    });
    submit({ action: 'delete' });
    expect(await answer).toMatchObject({ action: 'delete', target: { id: 'a' } });
  });

  it.each([
    ['image_too_large', { width: 4000, height: 1500 }, { x: 0, y: 0, width: 2660, height: 1500 }],
    ['capture_failed', viewport, target('a').rect],
  ])(
    'has a warning instead of a screenshot if taking it fails: %s',
    async (warning, pageViewport, rect) => {
      guest.capture = async () => {
        throw new Error('The page is gone.');
      };
      const { answer } = await pick();
      submit({ target: target('a', rect), viewport: pageViewport });
      expect(await answer).toMatchObject({ warning });
      expect(await answer).not.toHaveProperty('screenshot');
    },
  );

  it('is discarded if the page changes while the screenshot is taken', async () => {
    const { answer } = await pick();
    let finish = () => {};
    guest.capture = () =>
      new Promise((resolve) => {
        finish = () => resolve(new FakeImage(viewport));
      });
    submit();
    await nextTick();
    await guest.load('https://shop.example/next');
    expect(await answer).toBeNull();
    const next = await pick({ modeId: 'next' });
    finish();
    await nextTick();
    expect(getMessages('start')).toHaveLength(2);
    service.cancel(host, { workspaceId: 'w', tabId: 't', modeId: 'next' });
    expect(await next.answer).toBeNull();
  });

  it('is kept if the page is reloaded while the user writes it', async () => {
    const write = (comment: string) =>
      service.receiveDraft(guest, {
        sessionId: getMessages('start').at(-1)?.sessionId,
        target: target('a'),
        viewport,
        action: 'create',
        comment,
      });
    const { answer } = await pick();
    write('Gre');
    write('Green');
    await guest.load('https://shop.example/cart');
    expect(await answer).toMatchObject({ comment: 'Green', warning: 'capture_failed' });
    const next = await pick({ modeId: 'next' });
    write('Red');
    write('');
    await guest.load('https://shop.example/cart');
    expect(await next.answer).toBeNull();

    const last = await pick({ modeId: 'last' });
    write('Blue');
    submit({ comment: 'Blue' });
    await guest.load('https://shop.example/cart');
    expect(await last.answer).toMatchObject({ comment: 'Blue', warning: 'capture_failed' });
  });

  it('is ignored if it belongs to an earlier session or if its action isn’t possible', async () => {
    const { answer } = await pick();
    submit({ sessionId: 'forged' });
    submit({ target: target('a', { x: 990, y: 0, width: 99, height: 9 }) });
    submit({ action: 'update' });
    await nextTick();
    expect(getMessages('start')).toHaveLength(3);
    submit();
    expect(await answer).toMatchObject({ action: 'create' });
  });
});

it.each<[string, () => unknown, boolean]>([
  [
    'a request of the window',
    () => service.cancel(host, { workspaceId: 'w', tabId: 't', modeId: 'm' }),
    true,
  ],
  ['a new start of the annotation mode', () => pick({ modeId: 'other' }), true],
  ['hiding the tab', () => service.followGuest('w', 't'), true],
  ['a navigation inside the document', () => guest.emit('navigation-started', step), true],
  [
    'a message from the page',
    () => service.receiveCancellation(guest, getMessages('start')[0]),
    true,
  ],
  ['the end of the guest page', () => guest.discard(), false],
  ['the end of the application', () => service.dispose(), true],
])('the annotation mode ends after %s', async (_name, end, isPageNotified) => {
  const { answer } = await pick();
  await end();
  expect(await answer).toBeNull();
  expect(getMessages('cancel').map(({ sessionId }) => sessionId)).toEqual(
    isPageNotified ? [getMessages('start')[0]?.sessionId] : [],
  );
});
const step = { url: 'https://shop.example/cart#top', isMainFrame: true, isSameDocument: true };

it('the page is notified if the annotation mode ends right after a submission, so that it accepts input again', async () => {
  const { answer } = await pick();
  submit();
  const expectedDocumentId = (await answer)?.source.documentId;
  service.cancel(host, { workspaceId: 'w', tabId: 't', modeId: 'm', expectedDocumentId });
  expect(getMessages('cancel')).toEqual([{ sessionId: getMessages('start')[0]?.sessionId }]);
});

it('BrowserAnnotationService.sync sends a changed annotation limit to the annotated web page', async () => {
  await pick();
  expect(await service.sync(host, request())).toBe(false);
  expect(await service.sync(host, request({ revision: 1, maxTargets: 0 }))).toBe(true);
  expect(getMessages('sync')).toMatchObject([{ maxTargets: 0, theme: 'dark' }]);
});
