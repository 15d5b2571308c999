/*
 * Shows its children until one of them throws while rendering, and then an error page with a
 * restart button. React first asks for the new state and later reports the error for logging.
 * Neither flag is ever reset, so the error page stays until the app is restarted.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { RECOVERY_STYLE, RECOVERY_TEXTS } from '../../shared/recovery-page';
import { emptyStateArtwork } from '../kit/empty-state-artwork';
import { restartApplication } from '../services/platform/main-process';

const { light, dark } = emptyStateArtwork['generic-error'];

interface RecoveryState {
  hasFailed: boolean;
  hasRestartFailed: boolean;
}

/** Replaces the whole interface by an error page if any part of it can't be rendered. */
export class RecoveryBoundary extends Component<{ children: ReactNode }, RecoveryState> {
  override state: RecoveryState = { hasFailed: false, hasRestartFailed: false };

  /**
   * React calls this while rendering, so it must have no side effects. The logging is therefore
   * left to `componentDidCatch`.
   */
  static getDerivedStateFromError(): Partial<RecoveryState> {
    return { hasFailed: true };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('Vostrel could not render the app', error, componentStack);
  }

  /**
   * An arrow function, so that `this` is still the component when the button calls it. A failed
   * restart adds a hint to the page but leaves the button usable.
   */
  private readonly restart = async () => {
    try {
      await restartApplication();
    } catch (error) {
      console.error('Vostrel could not restart', error);
      this.setState({ hasRestartFailed: true });
    }
  };

  override render() {
    // Errors in event handlers and in promises don't lead here, since React only hands a boundary
    // the errors of rendering and of the lifecycle.
    if (!this.state.hasFailed) return this.props.children;
    return (
      <div className="recovery" role="alert">
        <style>{RECOVERY_STYLE}</style>
        <div className="recovery__content">
          <div className="recovery__artwork" aria-hidden="true">
            <img className="is-light" src={light} alt="" />
            <img className="is-dark" src={dark} alt="" />
          </div>
          <h1>{RECOVERY_TEXTS.title}</h1>
          <p>{RECOVERY_TEXTS.message}</p>
          <button type="button" onClick={this.restart}>
            {RECOVERY_TEXTS.restart}
          </button>
          {this.state.hasRestartFailed && <p>Please close and reopen Vostrel to restart.</p>}
        </div>
      </div>
    );
  }
}
