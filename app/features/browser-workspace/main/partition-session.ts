import type { ShellSession } from '../../../shell';
import { followCloudPreviewOrigins } from './cloud-preview-references';

/** Without it the host of cloud previews shows a page of its own first. */
const SKIP_WARNING = { 'X-Daytona-Skip-Preview-Warning': 'true' };

const isConfigured = new WeakSet<ShellSession>();

/** Permissions, downloads and windows are refused to guests in any case. */
export function configureBrowserWorkspacePartitionSession(session: ShellSession): ShellSession {
  if (isConfigured.has(session)) return session;
  isConfigured.add(session);
  followCloudPreviewOrigins((origin) => {
    const addresses = [origin, origin.replace(/^https/, 'wss')].map((start) => `${start}/*`);
    session.rewriteRequestHeaders(addresses, async ({ headers }) => ({
      ...headers,
      ...SKIP_WARNING,
    }));
  });
  return session;
}
