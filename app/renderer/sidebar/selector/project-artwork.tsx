/*
 * Draws a small badge from just the gradient and icon of a project, so an object with these two
 * fields is enough; the caller's class name is added to the badge's own.
 */
import { projectGradientStyle } from '../../identity/project-gradient';
import { projectIconFor } from '../../identity/project-icon';
import { classNames, Icon } from '../../kit';
import type { Project } from '../../services/cloud/projects/project';

/** The project's icon on its gradient. */
export function ProjectArtwork({
  project: { gradient, icon },
  className,
}: {
  project: Pick<Project, 'gradient' | 'icon'>;
  className?: string;
}) {
  return (
    <span
      className={classNames('project-artwork', className)}
      style={projectGradientStyle(gradient)}
    >
      <Icon icon={projectIconFor(icon)} size={14} />
    </span>
  );
}
