import { randomUUID } from 'node:crypto';
import type { AuthLoginError, LoginErrorEnvelope } from '../../shared/auth-error';
import { loginErrorChannels } from '../../shared/channels/auth';
import { sendToRenderer, type WindowGetter } from '../window/send-to-renderer';

/** Keeps the error of the last sign-in until the window has shown it. */
export function createUnshownLoginErrorStore(getMainWindow: WindowGetter) {
  let pending: LoginErrorEnvelope | null = null;

  return {
    current: () => pending,

    publish(error: AuthLoginError): void {
      pending = { id: randomUUID(), error };
      const window = getMainWindow();
      if (!window) {
        console.warn('[auth-loopback] deliverLoginErrorToRenderer: no main window');
        return;
      }
      console.info('[auth-loopback] delivering login error to renderer', { code: error.code });
      if (!sendToRenderer(window, loginErrorChannels.raised, pending)) {
        console.warn('[auth-loopback] renderer unavailable; retaining login error for replay');
      }
    },

    /** Forgets the error that the window has shown. Returns false if another error has replaced it. */
    acknowledge(id: string): boolean {
      if (!pending || pending.id !== id) return false;
      pending = null;
      return true;
    },

    forget(): void {
      pending = null;
    },
  };
}
