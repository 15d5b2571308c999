import type { ShellSession } from '../../../shell';
import { subscribeToCloudPreviewOrigins } from './cloud-preview-references';

/** The request header that skips a warning page, which the host of cloud previews shows at the first visit. */
const SKIP_WARNING = { 'X-Daytona-Skip-Preview-Warning': 'true' };

const isConfigured = new WeakSet<ShellSession>();

/**
 * Configures the session of a partition once. Permissions, downloads and new windows need no settings, because guest
 * pages can't use them.
 */
export function configureBrowserWorkspacePartitionSession(session: ShellSession): ShellSession {
  if (isConfigured.has(session)) return session;
  isConfigured.add(session);
  subscribeToCloudPreviewOrigins((origin) => {
    const addresses = [origin, origin.replace(/^https/, 'wss')].map((start) => `${start}/*`);
    session.rewriteRequestHeaders(addresses, async ({ headers }) => ({
      ...headers,
      ...SKIP_WARNING,
    }));
  });
  return session;
}
