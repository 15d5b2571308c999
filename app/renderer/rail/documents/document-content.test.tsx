/*
 * Clicks four relative links in a document at `docs/README.md` and checks where each one leads. A
 * real tabs owner works on a platform whose file lookup and file manager are replaced, so the
 * resolved paths can be read from its state and from the mock's calls.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { ThemeRoot } from '../../kit';
import { PlatformProvider } from '../../services/platform/platform-provider';
import { type PlatformService, platformService } from '../../services/platform/platform-service';
import { FileTabsProvider } from '../files/file-tabs-context';
import { FileTabsOwner } from '../files/file-tabs-owner';
import { DocumentContent } from './document-content';

afterEach(cleanup);

it('in a Markdown document, links to folders open the file manager, and links to files open the side panel', async () => {
  const openFinderAtPath = vi.fn(async () => ({ success: true as const }));
  const statFile = async (path: string) => {
    // Rejecting with `EISDIR` is what marks `src` and `.github` as folders. `guides/` doesn't
    // match the pattern, yet must still count as a folder.
    if (/src|\.github/.test(path)) throw Object.assign(new Error('No file'), { code: 'EISDIR' });
    return { size: 1, modifiedAt: 1 };
  };
  const platform: PlatformService = { ...platformService, statFile, openFinderAtPath };
  const owner = new FileTabsOwner(platform, () => {});
  const place = { scopeKey: '/p', projectId: 'p', projectPath: '/p', remoteConversationId: null };
  // The owner needs a place before the links are clicked, since without one `DocumentContent`
  // skips the folder check.
  owner.enter('c', place);
  render(
    <ThemeRoot>
      <PlatformProvider service={platform}>
        <FileTabsProvider value={owner}>
          <DocumentContent
            text="[guides](guides/) [source](src) [checks](../.github) [image](Dockerfile)"
            path="docs/README.md"
          />
        </FileTabsProvider>
      </PlatformProvider>
    </ThemeRoot>,
  );
  for (const name of ['guides', 'source', 'checks', 'image'])
    fireEvent.click(screen.getByText(name));
  // A tab opens only after the asynchronous folder check, so the result has to be awaited.
  await waitFor(() =>
    expect(owner.getState().tabs.map(({ path }) => path)).toEqual(['docs/Dockerfile']),
  );
  // Paths resolve against `docs`, so `../.github` becomes `/p/.github`.
  expect(openFinderAtPath.mock.calls.flat()).toEqual([
    '/p/docs/guides/',
    '/p/docs/src',
    '/p/.github',
  ]);
});
