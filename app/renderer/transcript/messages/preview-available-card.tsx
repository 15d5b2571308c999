/*
 * Shows a card with a button that calls `onOpen`. A stopped preview changes the title and the
 * button's text, but the button calls the same function, so the caller has to handle both opening
 * and starting.
 */
import { MonitorPlay } from 'lucide-react';
import { ArrowUpRightIcon, Button, Card, CardTitle, Icon, useAnimatedIconHover } from '../../kit';
import './preview-available-card.css';

interface PreviewAvailableCardProps {
  isStopped?: boolean;
  onOpen(): void;
}

export function PreviewAvailableCard({ isStopped, onOpen }: PreviewAvailableCardProps) {
  const title = isStopped ? 'Preview stopped: the chat’s code moved' : 'Preview available';
  // Connects the whole button to the arrow, so that hovering anywhere on the button controls the
  // icon.
  const { ref, hoverProps } = useAnimatedIconHover();
  return (
    <Card
      role="group"
      aria-label={title}
      className="preview-available-card"
      data-testid="preview-artifact"
    >
      <Icon icon={MonitorPlay} />
      <CardTitle className="preview-available-card__title">{title}</CardTitle>
      <Button variant="outline" size="sm" onClick={onOpen} {...hoverProps}>
        {isStopped ? 'Start preview' : 'Open preview'}
        <ArrowUpRightIcon ref={ref} size={14} />
      </Button>
    </Card>
  );
}
