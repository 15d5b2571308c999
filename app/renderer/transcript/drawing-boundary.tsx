import { Component, type ErrorInfo, type ReactNode } from 'react';
import './drawing-boundary.css';

interface DrawingBoundaryProps {
  /** What is drawn; when it changes, it is tried anew. */
  of: unknown;
  children: ReactNode;
}

interface DrawingState {
  of: unknown;
  hasFailed: boolean;
}

/** What cannot be drawn says so in its place, and all around it stays. */
export class DrawingBoundary extends Component<DrawingBoundaryProps, DrawingState> {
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
