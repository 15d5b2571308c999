import { useState } from 'react';
import {
  Button,
  ClaudeLogo,
  CopyIcon,
  GeminiLogo,
  GitHubLogo,
  GoogleLogo,
  OpenAILogo,
  OpenRouterLogo,
  useAnimatedIconHover,
  WindowControls,
} from '..';
import * as animatedIcons from '../animated-icons';
import { Specimen, State } from './specimen';

const logos = { ClaudeLogo, OpenAILogo, GeminiLogo, OpenRouterLogo, GitHubLogo, GoogleLogo };

function CopyButton() {
  const { ref, hoverProps } = useAnimatedIconHover();
  return (
    <Button variant="outline" {...hoverProps}>
      <CopyIcon ref={ref} size={14} duration={0.6} />
      Copy
    </Button>
  );
}

export function Marks() {
  const [disableMaximize, setDisableMaximize] = useState(false);
  return (
    <>
      <Specimen name="Logos">
        {Object.entries(logos).map(([name, Logo]) => (
          <State key={name} label={name}>
            <Logo />
            <Logo size={32} />
          </State>
        ))}
      </Specimen>
      <Specimen name="Animated icons" note="They play while the pointer is on them.">
        {Object.entries(animatedIcons).map(([name, AnimatedIcon]) => (
          <State key={name} label={name}>
            <AnimatedIcon size={20} duration={0.6} />
          </State>
        ))}
        <State label="useAnimatedIconHover">
          <CopyButton />
        </State>
      </Specimen>
      <Specimen name="WindowControls" note="Drawn on macOS alone.">
        <State label={disableMaximize ? 'at the sign-in' : 'normal'}>
          <WindowControls disableMaximize={disableMaximize} />
          <Button variant="ghost" size="sm" onClick={() => setDisableMaximize(!disableMaximize)}>
            Switch full screen {disableMaximize ? 'on' : 'off'}
          </Button>
        </State>
      </Specimen>
    </>
  );
}
