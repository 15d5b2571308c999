import type { ShellSessions } from '../../shell';

export const SCHEME = 'vostrel-wireframe';

/** Declares the scheme for wireframes. This must happen before the application is ready. */
export function registerWireframePreviewScheme(sessions: Pick<ShellSessions, 'declareScheme'>) {
  sessions.declareScheme(SCHEME);
}
