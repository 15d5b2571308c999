/*
 * Tests the preview manager through its IPC channels, as the window uses it, with a fake shell and
 * a loader that the tests answer by hand. Each load leaves a function in `responders`, and calling
 * it delivers the document, so a test decides when and in which order answers arrive. Results are
 * read from the fake's views and sessions rather than from the manager.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { wireframePreviewChannels } from '../../shared/channels/wireframe-preview';
import { createFakeDesktopShell, type FakeDesktopShell } from '../../shell/fake';
import type { FakeView } from '../../shell/fake/window';
import type { LoadWireframe } from './load-wireframe';
import { setupWireframePreviewIpc } from './wireframe-preview-channels';
import { WireframePreviewManager } from './wireframe-preview-manager';

type Loaded = Awaited<ReturnType<LoadWireframe>>;

let shell: FakeDesktopShell;
/**
 * The unanswered loads, oldest first.
 */
let responders: ((answer: Loaded) => void)[];

beforeEach(() => {
  shell = createFakeDesktopShell();
  const window = shell.windows.create({ title: 'main', width: 1200, height: 800 });
  responders = [];
  const manager = new WireframePreviewManager({
    sessions: shell.sessions,
    getMainWindow: () => window,
    loadWireframe: () => new Promise((resolve) => responders.push(resolve)),
  });
  setupWireframePreviewIpc(shell.channels, manager);
});

/**
 * Includes closed views, so an index stays valid after a view has been replaced.
 */
const views = () => shell.windows.created[0]?.views ?? [];
const shown = () => views().filter(({ isClosed }) => !isClosed);
const begin = (previewId = 'tab', projectPath = '/shop') =>
  shell.call(wireframePreviewChannels.open, { previewId, projectPath, path: 'one.html' });
const close = () => shell.call(wireframePreviewChannels.close, 'tab');
/**
 * The fractions in the default position are there to test rounding.
 */
const place = (bounds: object) =>
  shell.call(wireframePreviewChannels.setBounds, {
    previewId: 'tab',
    bounds: { x: 10.4, y: 20.6, width: 300, height: 200, visible: true, ...bounds },
  });

/**
 * Relies on the load having begun by the time `begin` returns. Otherwise there would be no
 * responder to call, and the answer would never come.
 */
async function open(html: string) {
  const answer = begin();
  responders.shift()?.({ success: true, html });
  return answer;
}

/**
 * Requests the document through the session of the view, as the view itself would. Passing an
 * earlier URL shows whether it still works.
 */
async function documentIn(view: FakeView | undefined, url = view?.url ?? '') {
  const session = shell.sessions.fromPartition(view?.session.partition ?? '');
  return session.open(url);
}

describe('a wireframe preview', () => {
  it("shows a new document in the existing view, and makes the previous document's URL unavailable", async () => {
    // The loader gave no hash, so the manager must have calculated it from the HTML.
    expect(await open('one')).toEqual({
      success: true,
      contentHash: '7692c3ad3540bb803c020b3aee66cd8887123234ea0c6e7143c0add73ff431ed',
    });
    const [view] = views();
    const before = view?.url ?? '';
    expect(await documentIn(view)).toMatchObject({ status: 200, body: 'one' });
    await open('two');
    // The view is the same object as before. Only its URL has changed.
    expect(views()).toEqual([view]);
    expect(await documentIn(view)).toMatchObject({ body: 'two' });
    expect(await documentIn(view, before)).toMatchObject({ status: 404, body: 'Not found' });
  });

  // The limit counts bytes, not characters. `é` takes two bytes in UTF-8, so 1,048,576 of them are
  // exactly 2 MiB and still load below, while one more full stop makes 2,097,153 bytes and fails.
  it.each<[string, Loaded, string]>([
    ['without a reason', { success: false, error: '' }, 'Wireframe preview read failed.'],
    ['with a reason', { success: false, error: 'Gone.' }, 'Gone.'],
    ['by no text', { success: true, html: '' }, 'Wireframe preview read returned no HTML.'],
    [
      'by too many bytes, though few characters',
      { success: true, html: `${'é'.repeat(1024 * 1024)}.` },
      'Wireframe artifact exceeds the 2 MiB limit.',
    ],
  ])('keeps its document if loading a new one fails %s', async (_how, loaded, error) => {
    expect(await open('é'.repeat(1024 * 1024))).toMatchObject({ success: true });
    const before = await documentIn(views()[0]);
    const answer = begin();
    responders.shift()?.(loaded);
    expect(await answer).toEqual({ success: false, error });
    expect(await documentIn(views()[0])).toEqual(before);
  });

  it('is not loaded without an ID and a project path', async () => {
    const error = 'previewId and projectPath are required.';
    // An ID made of spaces counts as missing.
    expect(await begin(' ')).toEqual({ success: false, error });
    expect(await begin('tab', '')).toEqual({ success: false, error });
    // The loader was never called, so the check comes before any work.
    expect(responders).toEqual([]);
  });

  it('shows the document that was requested last, even if an earlier request is answered later', async () => {
    const answers = [begin(), begin()];
    // Answers the second request first. The late answer to the first one must then fail instead of
    // replacing the newer document.
    responders[1]?.({ success: true, html: 'newer' });
    expect(await answers[1]).toMatchObject({ success: true });
    responders[0]?.({ success: true, html: 'older' });
    expect(await answers[0]).toMatchObject({ success: false });
    expect(await documentIn(shown()[0])).toMatchObject({ body: 'newer' });
  });

  it("isn't shown if the preview was closed while loading, or if the window loads another page", async () => {
    const answer = begin();
    // The load is still pending here, so closing has to invalidate it as well as any visible view.
    await close();
    responders.shift()?.({ success: true, html: 'late' });
    expect(await answer).toMatchObject({ success: false });
    expect(shown()).toEqual([]);

    await open('one');
    expect(shown()).toHaveLength(1);
    // A new page knows nothing of the previews of the old one, so they are closed with it.
    await shell.windows.created[0]?.contents.load(shell.windows.interfaceUrl);
    expect(shown()).toEqual([]);
  });

  it('is invisible until the window sets its position, and keeps that position after a loading error', async () => {
    await open('one');
    const [view] = views();
    expect(view?.isVisible).toBe(false);
    await place({});
    // Rounded to whole pixels: 10.4 becomes 10, and 20.6 becomes 21.
    expect(view).toMatchObject({
      isVisible: true,
      bounds: { x: 10, y: 21, width: 300, height: 200 },
    });
    // Makes only the existing view fail. The manager then closes it and shows the document in a
    // second view, which takes over the position without another request from the window.
    if (view) view.load = () => Promise.reject(new Error('ERR_ABORTED (-3)'));
    expect(await open('two')).toMatchObject({ success: true });
    expect(shown()).toEqual([views()[1]]);
    expect(views()[1]).toMatchObject({ isVisible: true, bounds: { x: 10 } });
    // A negative width becomes 0, and the view is hidden even though the request says `visible:
    // true`.
    await place({ width: -5 });
    expect(views()[1]).toMatchObject({ isVisible: false, bounds: { width: 0 } });
  });
});
