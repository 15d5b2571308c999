import { Component, type ErrorInfo, type ReactNode } from 'react';
import './render-error-boundary.css';

interface DrawingBoundaryProps {
  /** The value that the children display. If rendering them has failed, a new value makes them render again. */
  of: unknown;
  children: ReactNode;
}

interface DrawingState {
  of: unknown;
  hasFailed: boolean;
}

/** Shows a message in place of content that can't be rendered, so that the rest of the chat stays visible. */
export class RenderErrorBoundary extends Component<DrawingBoundaryProps, DrawingState> {
  override state: DrawingState = { of: this.props.of, hasFailed: false };

  static getDerivedStateFromError(): Partial<DrawingState> {
    return { hasFailed: true };
  }

  static getDerivedStateFromProps({ of }: DrawingBoundaryProps, state: DrawingState) {
    return Object.is(of, state.of) ? null : { of, hasFailed: false };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('A part of the chat could not be shown', error, componentStack);
  }

  override render() {
    return this.state.hasFailed ? (
      <p className="drawing-failure">This part of the chat could not be shown.</p>
    ) : (
      this.props.children
    );
  }
}
