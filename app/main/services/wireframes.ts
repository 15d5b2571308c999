/*
 * Offers previews of wireframes to the main window. Requests arrive over the shell's channels and
 * reach one manager, which loads wireframes through whichever backend is current. The service's
 * value is the function that takes all this down again.
 */
import type { Backend } from '../backend/backend';
import type { BackendLifecycle } from '../backend/backend-lifecycle';
import { createWireframeLoader } from '../wireframes/load-wireframe';
import { setupWireframePreviewIpc } from '../wireframes/wireframe-preview-channels';
import { WireframePreviewManager } from '../wireframes/wireframe-preview-manager';
import type { Service } from './service';

export const wireframePreviews: Service<
  () => void,
  { backendLifecycle: BackendLifecycle<Backend> }
> = {
  create({ shell, mainWindow }, { backendLifecycle }) {
    const manager = new WireframePreviewManager({
      sessions: shell.sessions,
      getMainWindow: mainWindow.current,
      loadWireframe: createWireframeLoader(backendLifecycle.current),
    });
    const removeChannels = setupWireframePreviewIpc(shell.channels, manager);
    // The channels are removed first, so that no new request can reach a manager that is already
    // disposed.
    return () => {
      removeChannels();
      manager.dispose();
    };
  },
  close: (cleanUp) => cleanUp(),
};
