/*
 * Shows the wordmark, the logos, the animated icons, the window controls and a piece of
 * highlighted code. Logos and icons are rendered by walking over objects of components, with the
 * property name as label. CopyButton and ChromeControls are small wrappers that supply the hook or
 * the state their samples need.
 */
import { useState } from 'react';
import {
  AppChromeControls,
  Button,
  ClaudeLogo,
  CopyIcon,
  GeminiLogo,
  GitHubLogo,
  GoogleLogo,
  HighlightedCode,
  OpenAILogo,
  OpenRouterLogo,
  useAnimatedIconHover,
  Wordmark,
} from '..';
import * as animatedIcons from '../animated-icons';
import { ComponentSample, State } from './specimen';

const logos = { ClaudeLogo, OpenAILogo, GeminiLogo, OpenRouterLogo, GitHubLogo, GoogleLogo };

/**
 * The hook's ref goes to the icon while its hover handlers go on the button, so the pointer can be
 * over the text or the padding and still drive the icon.
 */
function CopyButton() {
  const { ref, hoverProps } = useAnimatedIconHover();
  return (
    <Button variant="outline" {...hoverProps}>
      <CopyIcon ref={ref} size={14} duration={0.6} />
      Copy
    </Button>
  );
}

const history = ['Home', 'Checkout', 'Billing'];

/**
 * Plays a history of three pages with an index as its position. It starts at 1, 'Checkout', where
 * both directions are open; at 0 back is off, and at 2 forward is off. The handlers don't clamp
 * the index, so staying in range depends on the controls honouring the two flags.
 */
function ChromeControls() {
  const [collapsed, setCollapsed] = useState(false);
  const [page, setPage] = useState(1);
  return (
    <>
      <AppChromeControls
        collapsed={collapsed}
        onToggleCollapsed={() => setCollapsed(!collapsed)}
        canNavigateBack={page > 0}
        canNavigateForward={page < history.length - 1}
        onNavigateBack={() => setPage(page - 1)}
        onNavigateForward={() => setPage(page + 1)}
      />
      {history[page]}
    </>
  );
}

/**
 * The icons come from a namespace import, so whatever '../animated-icons' exports at run time is
 * rendered as a component with size and duration. A helper exported from there would land in this
 * loop too.
 */
export function LogoAndIconSamples() {
  return (
    <>
      <ComponentSample name="Wordmark">
        <Wordmark />
      </ComponentSample>
      <ComponentSample name="Logos">
        {Object.entries(logos).map(([name, Logo]) => (
          <State key={name} label={name}>
            <Logo />
            <Logo size={32} />
          </State>
        ))}
      </ComponentSample>
      <ComponentSample name="Animated icons" note="They play while the pointer is on them.">
        {Object.entries(animatedIcons).map(([name, AnimatedIcon]) => (
          <State key={name} label={name}>
            <AnimatedIcon size={20} duration={0.6} />
          </State>
        ))}
        <State label="useAnimatedIconHover">
          <CopyButton />
        </State>
      </ComponentSample>
      <ComponentSample name="AppChromeControls">
        <State label="normal">
          <ChromeControls />
        </State>
        <State label="in the settings">
          <AppChromeControls
            collapsed={false}
            collapseDisabled
            onToggleCollapsed={() => {}}
            onNavigateBack={() => {}}
            onNavigateForward={() => {}}
          />
        </State>
      </ComponentSample>
      <ComponentSample name="HighlightedCode">
        <code className="code-sample">
          <HighlightedCode
            code={'for f in *.log; do grep -c "12 errors" $f; done # Count them'}
            language="bash"
          />
        </code>
      </ComponentSample>
    </>
  );
}
