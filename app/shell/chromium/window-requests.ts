import type { Protocol } from 'devtools-protocol';
import { succeeds } from '../../../base/common/succeeds';
import { ProtocolError } from '../../../base/node/browser-protocol';
import type { ProtocolSession } from '../../../base/node/browser-session';
import type { Unsubscribe } from '../events';
import { INTERFACE_ORIGIN, type InterfaceServer } from './interface-server';
import type { WindowSession } from './window-session';

export interface WindowRequestsOptions {
  interfaceServer: InterfaceServer;
  windowSession: WindowSession;
  /** Whether the page has to stay where it is. */
  isNavigationHeldBack: (url: string) => boolean;
  /** No document may come before this settles: it would lack the shell's scripts. */
  whenScripted: Promise<unknown>;
}

export const headerList = (headers: Record<string, string>) =>
  Object.entries(headers).map(([name, value]) => ({ name, value }));

/**
 * Everything that a window's page asks of the network and of the user's rights: the interface's own
 * files, the guards before each new document, and the rules of the window's session.
 */
export function governRequests(
  session: ProtocolSession,
  { interfaceServer, windowSession, isNavigationHeldBack, whenScripted }: WindowRequestsOptions,
): Unsubscribe {
  const { connection } = session;

  const applyRules = () => {
    // Nobody waits for the rights: the browser needs them when the page asks, not before it loads.
    connection
      .send('Browser.grantPermissions', {
        origin: INTERFACE_ORIGIN,
        permissions: windowSession.permissionsFor(INTERFACE_ORIGIN),
      })
      .catch(() => {});
    session
      .send('Fetch.enable', {
        patterns: [
          { urlPattern: `${INTERFACE_ORIGIN}/*` },
          { urlPattern: '*', resourceType: 'Document' },
          ...windowSession.patterns.map((urlPattern) => ({ urlPattern })),
        ],
      })
      .catch(() => {});
  };

  const refuse = (requestId: string, errorReason: Protocol.Network.ErrorReason) =>
    session.send('Fetch.failRequest', { requestId, errorReason });

  async function route(event: Protocol.Fetch.RequestPausedEvent): Promise<unknown> {
    const { requestId, request, resourceType, frameId, redirectedRequestId } = event;
    const { url } = request;
    const isDocument = resourceType === 'Document';
    const isNavigation = isDocument && frameId === session.targetId && !redirectedRequestId;
    if (isNavigation && isNavigationHeldBack(url)) return refuse(requestId, 'Aborted');
    if (!windowSession.admitsRequest(url)) return refuse(requestId, 'BlockedByClient');
    if (isDocument && !(await succeeds(whenScripted))) return refuse(requestId, 'Failed');

    const answer = url.startsWith(`${INTERFACE_ORIGIN}/`)
      ? await interfaceServer.answer(url, isDocument)
      : await windowSession.answerScheme(url);
    if (answer) {
      return session.send('Fetch.fulfillRequest', {
        requestId,
        responseCode: answer.status,
        responseHeaders: headerList(answer.headers),
        body: Buffer.from(answer.body).toString('base64'),
      });
    }
    const headers = await windowSession.headersFor(request);
    return session.send('Fetch.continueRequest', {
      requestId,
      ...(headers && { headers: headerList(headers) }),
    });
  }

  const subscriptions = [
    windowSession.onChange(applyRules),
    session.on('Fetch.requestPaused', (event) => {
      route(event).catch((error) => {
        // The page may have given the request up meanwhile.
        if (error instanceof ProtocolError) return;
        console.error('[shell] A request failed:', error);
        refuse(event.requestId, 'Failed').catch(() => {});
      });
    }),
    connection.on('Browser.downloadWillBegin', ({ guid, url, suggestedFilename }) => {
      if (windowSession.admitsDownload(url, suggestedFilename)) return;
      connection.send('Browser.cancelDownload', { guid }).catch(() => {});
    }),
  ];
  applyRules();
  connection
    .send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true })
    .catch(() => {});
  return () => {
    for (const end of subscriptions) end();
  };
}
