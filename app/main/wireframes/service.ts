/*
 * Connects the wireframe previews to the rest of the application and returns the clean-up that
 * ends them. The window and the backend are passed as functions, so the manager and the loader
 * always ask for the current one.
 */
import type { Backend } from '../backend/backend';
import type { BackendLifecycle } from '../backend/backend-lifecycle';
import type { Service } from '../start/service';
import { createWireframeLoader } from './load-wireframe';
import { setupWireframePreviewIpc } from './wireframe-preview-channels';
import { WireframePreviewManager } from './wireframe-preview-manager';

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
    return () => {
      // Removes the channels first, so that no request can reach a manager that has been disposed
      // of.
      removeChannels();
      manager.dispose();
    };
  },
  close: (cleanUp) => cleanUp(),
};
