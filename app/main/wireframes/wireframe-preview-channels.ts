/*
 * Connects the preview channels to the manager and returns one function that removes all the
 * handlers. Opening passes on the manager's own result, including its failures.
 */
import { CleanUps } from '../../../base/common/clean-ups';
import { wireframePreviewChannels } from '../../shared/channels/wireframe-preview';
import type { ChannelRegistry, Unsubscribe } from '../../shell';
import type { WireframePreviewManager } from './wireframe-preview-manager';

/** Handles the window's requests to open, move and close wireframe previews. */
export function setupWireframePreviewIpc(
  channels: ChannelRegistry,
  manager: WireframePreviewManager,
): Unsubscribe {
  const { open, setBounds, close } = wireframePreviewChannels;
  const cleanUps = new CleanUps();
  cleanUps.add(
    channels.handle(open, (_sender, request) => manager.open(request)),
    channels.handle(setBounds, (_sender, { previewId, bounds }) => {
      // The answer only confirms that the request was handled. It doesn't tell the page whether a
      // preview with this ID exists.
      manager.setBounds(previewId, bounds);
      return { success: true };
    }),
    channels.handle(close, (_sender, previewId) => {
      manager.close(previewId);
      return { success: true };
    }),
  );
  return cleanUps.run;
}
