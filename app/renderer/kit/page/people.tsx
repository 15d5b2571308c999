/*
 * Renders the sample sections for avatars, project marks and badges. The sections are static:
 * neither component keeps state or handles events. Fixed lists and the project icons are mapped to
 * elements, which `ComponentSample` frames and, except for the projects, `State` labels.
 */
import appIcon from '../../../../build/icon.svg';
import { PersonAvatar } from '../../identity/person-avatar';
import { projectGradientIds, projectGradientStyle } from '../../identity/project-gradient';
import { projectIcons } from '../../identity/project-icon';
import { Avatar, AvatarFallback, AvatarImage, Badge, Icon } from '..';
import { ComponentSample, State } from './specimen';

/**
 * Each name is also the React key of its avatar, so the names must differ from each other.
 */
const people = ['Eva', 'Dan', 'abc', 'Cleo', 'Hana', 'Bo', 'Ada Lovelace', 'Sam'];

/**
 * The gradients repeat along the list of icons, and their numbers start at 1, hence the `+ 1`
 * after the remainder. With six gradients, the icon at index 5 gets gradient 6 and the one at
 * index 6 gets gradient 1 again.
 */
export function AvatarSamples() {
  return (
    <>
      <ComponentSample name="Avatar">
        {(['sm', 'default', 'lg'] as const).map((size) => (
          <State key={size} label={size}>
            <Avatar size={size}>
              <AvatarImage src={appIcon} />
              <AvatarFallback>VO</AvatarFallback>
            </Avatar>
            <Avatar size={size}>
              <AvatarImage src="data:image/png;base64," />
              <AvatarFallback>AL</AvatarFallback>
            </Avatar>
          </State>
        ))}
      </ComponentSample>
      <ComponentSample name="PersonAvatar" note="Each person has one of eight colors.">
        <State label="people">
          {people.map((name) => (
            <PersonAvatar key={name} name={name} />
          ))}
        </State>
      </ComponentSample>
      <ComponentSample name="Projects" note="One of six gradients, one of 24 icons.">
        <div className="projects">
          {projectIcons.map(({ id, label, icon }, index) => (
            <span
              key={id}
              className="project-mark"
              style={projectGradientStyle((index % projectGradientIds.length) + 1)}
            >
              <Icon icon={icon} color="var(--project-icon-color)" />
              {label}
            </span>
          ))}
        </div>
      </ComponentSample>
      <ComponentSample name="Badge">
        <State label="secondary">
          <Badge>draft</Badge>
        </State>
        <State label="outline">
          <Badge variant="outline">ada-lovelace</Badge>
        </State>
      </ComponentSample>
    </>
  );
}
