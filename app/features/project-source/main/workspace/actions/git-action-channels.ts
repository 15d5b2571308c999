/*
 * Connects the window's git action channels to the service and returns one function that undoes
 * all of it. Requests go to the service as they are, and its answers go back unchanged, except
 * that unsubscribing gets an answer made here. Disposal of the service is registered along with
 * the handlers, so the caller of this function must not keep using the service after the clean-up.
 */
import { CleanUps } from '../../../../../../base/common/clean-ups';
import type { ChannelRegistry, Unsubscribe } from '../../../../../shell';
import { PROJECT_SOURCE_IPC } from '../../../contract';
import type { GitActionService } from './git-action-service';

/** Lets the window read a checkout's git action view, subscribe to it, and run git actions. */
export function setupGitActionServiceIpc(
  channels: ChannelRegistry,
  service: GitActionService,
): Unsubscribe {
  const ipc = PROJECT_SOURCE_IPC;
  const cleanUps = new CleanUps();
  cleanUps.add(
    () => service.dispose(),
    channels.handle(ipc.gitActionViewSnapshot, (_sender, request) => service.getView(request)),
    channels.handle(ipc.gitActionViewRefresh, (_sender, request) => service.getView(request, true)),
    channels.handle(ipc.gitActionViewSubscribe, ({ contents }, request) =>
      service.subscribe(contents, request),
    ),
    channels.handle(ipc.gitActionViewUnsubscribe, (_sender, subscriptionId) => {
      // The service's method returns nothing, so the answer is made here. It reports success
      // whether or not the id belonged to an open subscription.
      service.unsubscribe(subscriptionId);
      return { success: true };
    }),
    channels.handle(ipc.gitActionRun, (_sender, request) => service.run(request)),
  );
  return cleanUps.run;
}
