import { X } from 'lucide-react';
import type { ReactNode } from 'react';
import { classNames, IconButton } from '../../kit';
import './sidebar-nudge-card.css';

interface SidebarNudgeCardProps {
  label: string;
  dismissLabel: string;
  onDismiss(): void;
  className?: string;
  children: ReactNode;
}

/** Shows a small suggestion that the user can close, usually at the bottom of the sidebar. */
export function SidebarNudgeCard({
  label,
  dismissLabel,
  onDismiss,
  className,
  children,
}: SidebarNudgeCardProps) {
  return (
    <aside className={classNames('sidebar-nudge-card', className)} aria-label={label}>
      {children}
      <IconButton icon={X} title={dismissLabel} onClick={onDismiss} />
    </aside>
  );
}
