import type { ShellSessions } from '../../shell';

export const SCHEME = 'vostrel-wireframe';

/** Before the application is ready: the shell learns of schemes only then. */
export function registerWireframePreviewScheme(sessions: Pick<ShellSessions, 'declareScheme'>) {
  sessions.declareScheme(SCHEME);
}
