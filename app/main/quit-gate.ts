import type { ShellApplication } from '../shell';

export interface QuitGateOptions {
  application: Pick<ShellApplication, 'on' | 'quit'>;
  /** Everything that must end in order before the process does. */
  cleanUp: () => Promise<void>;
  log?: Pick<Console, 'error'>;
  /** Takes the window away, so that nothing new is asked while services end. */
  quiesce?: () => void | Promise<void>;
  confirm?: () => boolean | Promise<boolean>;
}

/**
 * Holds every request to quit until the user has agreed and one clean-up has run. Answers whether
 * the application is on its way out.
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
    // The window's end during the clean-up raises another request; one way out is enough.
    if (state === 'cleaning') return;
    state = 'cleaning';
    void attempt();
  });
  return () => state !== 'idle';
}
