/*
 * Tests how links are parsed, resolved to project files and opened as previews, from pure
 * functions up to rendered components. The component tests click a button whose `open` call passes
 * through the context to a mock or to `PreviewLinkHandler`, which then chooses between the page
 * callback, the external browser and an error. The preview registry is module state that outlives
 * a test, so tests that register a preview for chat `c` must remove it again, because others
 * expect that chat to have none.
 */
import { act, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { PlatformProvider } from '../platform/platform-provider';
import { CLOUD_PREVIEW_LINK, resolveCloudPreviewLink } from './cloud-preview-links';
import {
  getCloudPreviewListVersion,
  registerCloudPreview,
  unregisterCloudPreview,
} from './cloud-preview-registry';
import { isFileNameWithLine, linkTargetKind, parseLinkTarget } from './link-target';
import { PreviewLinkHandler } from './preview-links';
import { joinPath, resolveRelativeProjectPath } from './project-path';
import { CloudPreviewLinkProvider, useCloudPreviewLinks } from './use-cloud-preview-links';

/**
 * Makes the hook's results visible to a test: the label and the current preview's address become
 * the button's text, and a click calls `open`.
 */
function Links() {
  const { resolve, open, current } = useCloudPreviewLinks();
  return (
    <button type="button" onClick={() => open(CLOUD_PREVIEW_LINK)}>
      {resolve(CLOUD_PREVIEW_LINK)?.label ?? 'No link'} {current?.url}
    </button>
  );
}

// `package.json:12:5` and `localhost:3000` both begin like a URL scheme, but only the first has a
// file extension before the number, so only it counts as a file. `parseLinkTarget` doesn't make
// this distinction and turns the port into `L3000`, so callers have to check the kind first.
it.each([
  ['src/app.ts:12:5', 'file', { path: 'src/app.ts', hash: 'L12C5' }],
  ['src/app.ts:12', 'file', { path: 'src/app.ts', hash: 'L12' }],
  ['package.json:12:5', 'file', { path: 'package.json', hash: 'L12C5' }],
  ['README.md:12#top', 'markdown', { path: 'README.md', hash: 'top' }],
  ['localhost:3000', null, { path: 'localhost', hash: 'L3000' }],
  ['src/app.ts:12#top', 'file', { path: 'src/app.ts', hash: 'top' }],
  ['Docs/README.MD?raw=1#usage', 'markdown', { path: 'Docs/README.MD', hash: 'usage' }],
  ['https://example.org/a.md', null, { path: 'https://example.org/a.md' }],
  ['mailto:ada@example.org', null, { path: 'mailto:ada@example.org' }],
  ['#usage', null, { path: '', hash: 'usage' }],
  ['//example.org/a', null, { path: '//example.org/a' }],
])('the link %s is recognized as a %s', (link, kind, target) => {
  expect(linkTargetKind(link)).toBe(kind);
  expect(parseLinkTarget(link)).toEqual(target);
});

// With 20,002 characters, a pattern that backtracks more than linearly would make this test very
// slow.
it('a very long word with a dot is recognized as a link to a line only if it ends with a line number', () => {
  const word = `a.${'b'.repeat(20_000)}`;
  expect([word, `${word}:12`].map(isFileNameWithLine)).toEqual([false, true]);
});

// The first link climbs four levels from a folder two levels deep, and the surplus `..` have no
// effect. In the last row, the root is cut off before the dots are resolved, so `/../other/key`
// remains and becomes `other/key`.
it.each([
  ['docs/guide/start.md', '../../../../README.md', undefined, 'README.md'],
  ['docs/guide/start.md', './images//a.png', undefined, 'docs/guide/images/a.png'],
  ['docs\\guide\\start.md', '..\\a.md', undefined, 'docs/a.md'],
  ['', 'src/app.ts', '/home/ada/till', 'src/app.ts'],
  ['docs/a.md', '/home/ada/till/src/app.ts', '/home/ada/till/', 'src/app.ts'],
  ['docs/a.md', '/src/app.ts', '/home/ada/till', 'src/app.ts'],
  ['docs/a.md', '/../../etc/passwd', '/home/ada/till', 'etc/passwd'],
  ['docs/a.md', '/home/ada/till/../other/key', '/home/ada/till', 'other/key'],
])(
  'a link in the document "%s" to "%s" leads to the right file, and never outside the project',
  (document, link, root, path) => {
    expect(resolveRelativeProjectPath(document, link, root)).toBe(path);
  },
);

it.each([
  ['/home/ada/', '/src/a.ts', '/home/ada/src/a.ts'],
  ['C:\\work', 'src/a.ts', 'C:\\work\\src\\a.ts'],
])(
  'joinPath joins %s and %s with the separator that the first path uses',
  (base, relative, path) => {
    expect(joinPath(base, relative)).toBe(path);
  },
);

describe('resolveCloudPreviewLink', () => {
  const PREVIEW = `https://preview-${'a1'.repeat(16)}.sandboxes.example`;
  // Both addresses end with a slash, but the expected results append `/a` to `PREVIEW` itself, so
  // a doubled slash would fail the tests.
  const ENTRY = { expectedUrl: 'http://localhost:3000/', previewUrl: `${PREVIEW}/` };
  const LABEL = 'Open cloud preview';

  // Also runs after tests that registered nothing, where it returns without notifying listeners.
  afterEach(() => unregisterCloudPreview('c'));

  // Without a registered preview, a loopback link keeps its own address, while a link to a sandbox
  // host gets the placeholder `CLOUD_PREVIEW_LINK` as its address.
  it.each([
    ['http://127.0.0.1:3000/a', { url: 'http://127.0.0.1:3000/a', label: null }],
    [
      'https://3000-box.proxy.daytona.work/a?b=1',
      { url: CLOUD_PREVIEW_LINK, label: `${LABEL} — /a?b=1` },
    ],
    ['https://user@3000-box.proxy.daytona.work/', null],
    ['https://example.org/', null],
    [CLOUD_PREVIEW_LINK, null],
    ['src/app.ts', null],
  ])('finds the address and label of %s if the chat’s preview is unknown', (link, expected) => {
    expect(resolveCloudPreviewLink('c', link)).toEqual(expected);
  });

  it.each([
    ['http://127.0.0.1:3000/a?b=1#c', { url: `${PREVIEW}/a?b=1#c`, label: null }],
    [`${PREVIEW}/a?b=1#c`, { url: `${PREVIEW}/a?b=1#c`, label: `${LABEL} — /a?b=1#c` }],
    ['http://localhost:3001/a', null],
    ['https://localhost:3000/a', null],
    [`${PREVIEW}/`, { url: `${PREVIEW}/`, label: LABEL }],
    [CLOUD_PREVIEW_LINK, { url: `${PREVIEW}/`, label: LABEL }],
    ['https://example.org/', null],
  ])('finds the address and label of %s if the chat’s preview is known', (link, expected) => {
    registerCloudPreview('c', ENTRY);
    expect(resolveCloudPreviewLink('c', link)).toEqual(expected);
    expect(resolveCloudPreviewLink(null, link)).toBeNull();
  });

  it('finds a preview that was registered twice', () => {
    registerCloudPreview('c', ENTRY);
    // The counter is shared by the whole module, so the test compares it with an earlier value
    // instead of a fixed number.
    const revision = getCloudPreviewListVersion();
    // The copy is a different object with equal addresses. The registry compares the addresses, so
    // listeners aren't notified.
    registerCloudPreview('c', { ...ENTRY });
    unregisterCloudPreview('c', 'https://other.example/');
    expect(getCloudPreviewListVersion()).toBe(revision);
    expect(resolveCloudPreviewLink('c', CLOUD_PREVIEW_LINK)).not.toBeNull();
  });

  describe('called by the hook useCloudPreviewLinks', () => {
    const openPreview = vi.fn();
    // Both tests share this mock, and the second one expects no calls.
    beforeEach(() => openPreview.mockClear());

    it('updates a link’s address as soon as the chat’s preview is known', async () => {
      render(
        <CloudPreviewLinkProvider conversationId="c" openPreview={openPreview}>
          <Links />
        </CloudPreviewLinkProvider>,
      );
      // This label comes from the hook, which uses it for the placeholder link while the chat has
      // no preview.
      const button = screen.getByRole('button', { name: 'Open preview' });
      // Registering notifies the hook's subscription, and `act` applies the resulting render
      // before the text is read.
      await act(async () => registerCloudPreview('c', ENTRY));
      expect(button.textContent).toBe(`${LABEL} ${PREVIEW}/`);
      button.click();
      // The provider receives the link as clicked, not the resolved address, which `openPreview`
      // has to look up itself.
      expect(openPreview).toHaveBeenCalledWith(CLOUD_PREVIEW_LINK);
    });

    it('returns no link if the component is not part of a chat', () => {
      render(<Links />);
      screen.getByRole('button', { name: 'No link' }).click();
      expect(openPreview).not.toHaveBeenCalled();
    });
  });
});

function LocalLink() {
  const { open } = useCloudPreviewLinks();
  return (
    <button type="button" onClick={() => open('http://localhost:3000/')}>
      Local
    </button>
  );
}

// In the last case the chat does have a browser, which shows that the error comes before any
// attempt to open the page.
it.each([
  ['in the browser next to the chat', false, true, []],
  ['in the external browser if the chat has no browser', false, false, ['http://localhost:3000/']],
  ['an error is shown for a chat on another computer', true, true, []],
])(
  'a localhost link in a chat opens only if the chat runs on this computer: %s',
  async (_where, isElsewhere, hasBrowser, outside) => {
    const opened: string[] = [];
    const openPage = vi.fn(async () => hasBrowser);
    const onError = vi.fn();
    const service = { openExternal: (url: string) => opened.push(url) } as never;
    const { unmount } = render(
      <PlatformProvider service={service}>
        <PreviewLinkHandler
          conversationId="c"
          {...{ isChatOnOtherComputer: isElsewhere, openPage, onError }}
        >
          <LocalLink />
        </PreviewLinkHandler>
      </PlatformProvider>,
    );
    // The handler awaits `openPage` before it falls back to the external browser, so the
    // asynchronous `act` is needed to let this finish before the checks.
    await act(async () => screen.getByRole('button', { name: 'Local' }).click());
    unmount();
    expect(opened).toEqual(outside);
    expect(openPage).toHaveBeenCalledTimes(isElsewhere ? 0 : 1);
    expect(onError).toHaveBeenCalledTimes(isElsewhere ? 1 : 0);
  },
);

it('a link to a preview in the cloud requests the preview’s address, and opens it next to the chat', async () => {
  const [openPage, onError] = [vi.fn(async () => true), vi.fn()];
  const findCloudPreview = vi.fn(async () => null);
  const { unmount } = render(
    <PlatformProvider>
      <PreviewLinkHandler
        conversationId="c"
        isChatOnOtherComputer
        {...{ openPage, findCloudPreview, onError }}
      >
        <LocalLink />
      </PreviewLinkHandler>
    </PlatformProvider>,
  );
  const click = () => act(async () => screen.getByRole('button', { name: 'Local' }).click());
  await click();
  expect(findCloudPreview).toHaveBeenCalledOnce();
  // The lookup returned null, so the handler reports the error and stops before it resolves the
  // link.
  expect(onError).toHaveBeenCalledExactlyOnceWith(
    'This preview is not running. Ask the agent to start it.',
  );
  const previewUrl = 'https://preview.example/';
  // Now the handler finds the entry and skips the lookup. The localhost link resolves to the
  // public address, so the rule against loopback pages of another computer no longer applies.
  registerCloudPreview('c', { expectedUrl: 'http://localhost:3000/', previewUrl });
  await click();
  expect(openPage.mock.calls).toEqual([[previewUrl]]);
  // The `afterEach` above covers only its own `describe` block, so this test removes its entry
  // itself.
  unregisterCloudPreview('c');
  unmount();
});
