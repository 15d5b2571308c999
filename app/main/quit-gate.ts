import type { ShellApplication } from '../shell';

export interface QuitGateOptions {
  application: Pick<ShellApplication, 'on' | 'quit'>;
  /** Closes the services in the right order, before the process ends. */
  cleanUp: () => Promise<void>;
  log?: Pick<Console, 'error'>;
  /** Closes the window, so that the user can't start anything new while the services are being closed. */
  quiesce?: () => void | Promise<void>;
  confirm?: () => boolean | Promise<boolean>;
}

/**
 * Delays quitting until the user has confirmed it and all services are closed. Returns a function that tells whether
 * the application is about to quit.
 */
export function setupAsyncQuitGate({
  application,
  cleanUp,
  log = console,
  quiesce = () => {},
  confirm = () => true,
}: QuitGateOptions): () => boolean {
  let state: 'idle' | 'cleaning' | 'complete' = 'idle';

  const attempt = async () => {
    try {
      if (!(await confirm())) {
        state = 'idle';
        return;
      }
    } catch (error) {
      log.error('[main] Quit confirmation failed', error);
      state = 'idle';
      return;
    }
    try {
      await quiesce();
    } catch (error) {
      log.error('[main] Failed to quiesce renderer while quitting', error);
    }
    try {
      await cleanUp();
    } catch (error) {
      log.error('[main] Cleanup failed while quitting', error);
    }
    state = 'complete';
    application.quit();
  };

  application.on('quit-requested', (request) => {
    if (state === 'complete') return;
    request.preventDefault();
    // Ignores further requests to quit, such as the one that closing the window causes during the clean-up.
    if (state === 'cleaning') return;
    state = 'cleaning';
    void attempt();
  });
  return () => state !== 'idle';
}
