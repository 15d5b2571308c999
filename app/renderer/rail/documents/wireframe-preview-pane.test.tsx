/*
 * Renders the wireframe pane with a fake platform and checks that a change of the file on disk
 * leads to a new load. The variable `revision` stands for the file's state: the fake reports it
 * both as the modification time and as the opened revision.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, it } from 'vitest';
import { ThemeRoot } from '../../kit';
import { PlatformProvider } from '../../services/platform/platform-provider';
import { type PlatformService, platformService } from '../../services/platform/platform-service';
import { createWireframeTab } from '../files/file-tab';
import { WireframePreviewPane } from './wireframe-preview-pane';

afterEach(cleanup);

it('the wireframe preview is updated when an agent changes the file', async () => {
  let revision = 1;
  let emitChange = () => {};
  const platform: PlatformService = {
    ...platformService,
    statFile: async () => ({ size: 1, modifiedAt: revision }),
    watchFile: async (_path, onEvent) => {
      // Hands the pane's listener to the test, which can then report a change whenever it likes.
      emitChange = () => onEvent({ kind: 'change' } as Parameters<typeof onEvent>[0]);
      return () => {};
    },
    openWireframePreview: async () => ({ success: true as const, revision }),
    setWireframePreviewBounds: async () => ({ success: true as const }),
    closeWireframePreview: async () => ({ success: true as const }),
  };
  const tab = createWireframeTab('p', { path: 'wireframes/shop.html', title: 'Shop', revision });
  if (tab.kind !== 'wireframe') throw new Error('The tab is none of a wireframe.');
  render(
    <ThemeRoot>
      <PlatformProvider service={platform}>
        <WireframePreviewPane tab={tab} projectPath="/p" isShown />
      </PlatformProvider>
    </ThemeRoot>,
  );
  // The first load must finish before the revision changes. Otherwise the pane could record
  // version 2 at once and the change would go untested.
  await screen.findByText('wireframes/shop.html · revision 1');
  revision = 2;
  emitChange();
  await screen.findByText('wireframes/shop.html · revision 2');
});
