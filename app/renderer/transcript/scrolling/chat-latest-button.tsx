import { type ComponentProps, useSyncExternalStore } from 'react';
import { classNames, useMotionPresence } from '../../kit';
import type { ChatScrollStore } from './chat-scroll-state';
import './chat-latest-button.css';

type ButtonProps = Omit<ComponentProps<'button'>, 'ref'>;

/** A button that floats over a text, and appears and disappears with an animation. */
export function FloatingMotionButton({
  open,
  className,
  ...button
}: ButtonProps & { open: boolean }) {
  const { ref, present, state } = useMotionPresence<HTMLButtonElement>(open);
  if (!present) return null;
  return (
    <button
      type="button"
      {...button}
      ref={ref}
      className={classNames('motion-surface motion-floating', className)}
      data-state={state}
      inert={!open}
      aria-hidden={!open || undefined}
    />
  );
}

export function ChatLatestButton({ className, ...button }: ButtonProps & { open: boolean }) {
  return (
    <FloatingMotionButton {...button} className={classNames('chat-latest-button', className)} />
  );
}

/** The button that scrolls to the end of the transcript. It is shown only while the end is out of sight. */
export function ChatViewportLatestButton({
  scrollState,
  enabled,
  ...button
}: ButtonProps & { scrollState: ChatScrollStore; enabled: boolean }) {
  const isAway = useSyncExternalStore(
    scrollState.subscribe,
    () => scrollState.getSnapshot().showLatestButton,
  );
  return <ChatLatestButton {...button} open={enabled && isAway} />;
}
