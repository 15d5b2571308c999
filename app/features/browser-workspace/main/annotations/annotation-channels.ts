import { CleanUps } from '../../../../../base/common/clean-ups';
import { getErrorMessage } from '../../../../../base/common/message-of';
import type { ChannelRegistry, GuestContents, PageContents, Unsubscribe } from '../../../../shell';
import {
  BROWSER_ANNOTATION_GUEST_CHANNELS,
  BROWSER_ANNOTATION_IPC,
} from '../../contract/annotations';
import type { BrowserAnnotationService } from './annotation-service';

/**
 * Registers the handlers for the annotation messages of the window and of guest pages. The channel registry checks
 * the senders.
 */
export function setupBrowserAnnotationIpc(
  channels: ChannelRegistry,
  service: BrowserAnnotationService,
): Unsubscribe {
  const { pick, sync, cancel } = BROWSER_ANNOTATION_IPC;
  const { draft, submit, guestCancelled } = BROWSER_ANNOTATION_GUEST_CHANNELS;
  const cleanUps = new CleanUps();
  cleanUps.add(
    channels.handle(pick, async ({ contents }, request) => {
      try {
        return await service.pick(contents as PageContents, request);
      } catch (error) {
        console.warn('[browser-annotation] pick failed:', getErrorMessage(error));
        return null;
      }
    }),
    channels.handle(sync, async ({ contents }, request) => ({
      success: await service.sync(contents as PageContents, request).catch(() => false),
    })),
    channels.handle(cancel, ({ contents }, scope) => ({
      success: service.cancel(contents as PageContents, scope),
    })),
    channels.listen(draft, ({ contents }, value) =>
      service.receiveDraft(contents as GuestContents, value),
    ),
    channels.listen(submit, ({ contents }, submission) =>
      service.receiveSubmission(contents as GuestContents, submission),
    ),
    channels.listen(guestCancelled, ({ contents }, cancellation) =>
      service.receiveCancellation(contents as GuestContents, cancellation),
    ),
  );
  return () => {
    cleanUps.run();
    service.dispose();
  };
}
