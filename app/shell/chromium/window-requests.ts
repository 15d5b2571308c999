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
  /** Returns whether to prevent the page from navigating to this address. */
  isNavigationBlocked: (url: string) => boolean;
  /**
   * Settles when the shell's scripts are installed. All documents wait for it, because they would lack the scripts
   * otherwise.
   */
  whenScriptsInstalled: Promise<unknown>;
}

export const toHeaderEntries = (headers: Record<string, string>) =>
  Object.entries(headers).map(([name, value]) => ({ name, value }));

/**
 * Controls the requests, downloads and permissions of a window's page, until the returned function is called. Serves
 * the files of the user interface, decides whether the page may navigate, and applies the rules of the window's
 * session.
 */
export function interceptRequests(
  session: ProtocolSession,
  {
    interfaceServer,
    windowSession,
    isNavigationBlocked,
    whenScriptsInstalled,
  }: WindowRequestsOptions,
): Unsubscribe {
  const { connection } = session;

  const applyRules = () => {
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

  async function handleRequest(event: Protocol.Fetch.RequestPausedEvent): Promise<unknown> {
    const { requestId, request, resourceType, frameId, redirectedRequestId } = event;
    const { url } = request;
    const isDocument = resourceType === 'Document';
    const isNavigation = isDocument && frameId === session.targetId && !redirectedRequestId;
    if (isNavigation && isNavigationBlocked(url)) return refuse(requestId, 'Aborted');
    if (!windowSession.allowsRequest(url)) return refuse(requestId, 'BlockedByClient');
    if (isDocument && !(await succeeds(whenScriptsInstalled))) return refuse(requestId, 'Failed');

    const response = url.startsWith(`${INTERFACE_ORIGIN}/`)
      ? await interfaceServer.answer(url, isDocument)
      : await windowSession.respondToSchemeRequest(url);
    if (response) {
      return session.send('Fetch.fulfillRequest', {
        requestId,
        responseCode: response.status,
        responseHeaders: toHeaderEntries(response.headers),
        body: Buffer.from(response.body).toString('base64'),
      });
    }
    const headers = await windowSession.headersFor(request);
    return session.send('Fetch.continueRequest', {
      requestId,
      ...(headers && { headers: toHeaderEntries(headers) }),
    });
  }

  const subscriptions = [
    windowSession.onChange(applyRules),
    session.on('Fetch.requestPaused', (event) => {
      handleRequest(event).catch((error) => {
        // Ignores the error if the page has canceled the request in the meantime.
        if (error instanceof ProtocolError) return;
        console.error('[shell] A request failed:', error);
        refuse(event.requestId, 'Failed').catch(() => {});
      });
    }),
    connection.on('Browser.downloadWillBegin', ({ guid, url, suggestedFilename }) => {
      if (windowSession.allowsDownload(url, suggestedFilename)) return;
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
