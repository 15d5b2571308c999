export interface PersonaForm {
  name: string;
  perspective: string;
  focus_areas: string[];
  signal_keywords: string[];
  review_criteria: string[];
  owns: string[];
  does_not_own: string[];
  expertise_description: string;
  review_methodology: string;
  example_feedback: { issue: string; suggestion: string }[];
}

/** The reviewers of a product requirement document if the user has not chosen any. */
export const BUILT_IN_PERSONAS: Record<string, PersonaForm> = {
  product: {
    name: 'Product manager',
    perspective: 'Does this solve a real problem for users, and how can we measure that?',
    focus_areas: ['User needs', 'Scope', 'Success measures'],
    signal_keywords: ['user', 'goal', 'metric', 'scope', 'priority'],
    review_criteria: [
      'The document begins with the problem',
      'Every requirement meets a user need',
      'Each goal can be measured',
    ],
    owns: ['Problem statement', 'Priorities'],
    does_not_own: ['Technical design'],
    expertise_description:
      'Experienced in planning features in small steps with measurable results.',
    review_methodology:
      'Read the goals first, then check which goal each requirement serves. Name missing and unnecessary requirements.',
    example_feedback: [
      {
        issue: 'The document plans three export formats, but does not say who needs them.',
        suggestion:
          'Start with the export format that most users ask for, and measure how often they use it.',
      },
    ],
  },
  engineering: {
    name: 'Software engineer',
    perspective: 'How hard will the feature be to build, run and change later?',
    focus_areas: ['Feasibility', 'Data', 'Failure cases'],
    signal_keywords: ['api', 'data', 'performance', 'migration', 'error'],
    review_criteria: [
      'Failure cases are described',
      'The migration of existing data is described',
      'Limits, such as response times and file sizes, are given as numbers',
    ],
    owns: ['Technical risks', 'Interfaces'],
    does_not_own: ['Pricing', 'Wording'],
    expertise_description: 'Experienced in building reliable services that never lose data.',
    review_methodology:
      'Follow one request from the screen to the disk and back. Note each possible failure that the document does not cover.',
    example_feedback: [
      {
        issue:
          'The document says how users delete their account, but not what happens to files that they shared.',
        suggestion:
          'Specify who owns the shared files of a deleted account, and when they are removed.',
      },
    ],
  },
  design: {
    name: 'Product designer',
    perspective: 'Will people understand this the first time, and can everyone use it?',
    focus_areas: ['First use', 'Empty and error states', 'Accessibility'],
    signal_keywords: ['screen', 'flow', 'button', 'message', 'accessibility'],
    review_criteria: [
      'Each user flow has a start and an end',
      'Each screen has empty, loading and error states',
      'Everything works with the keyboard',
    ],
    owns: ['Flows', 'User interface text'],
    does_not_own: ['Database design'],
    expertise_description: 'Experienced in designing interfaces that need no instructions.',
    review_methodology:
      'Go through the main flow as a new user, then without any data, and then with an error at each step.',
    example_feedback: [
      {
        issue: 'The document does not say what users see before they add their first item.',
        suggestion: 'Add an explanation and an “Add” button to the empty list.',
      },
    ],
  },
  security: {
    name: 'Security reviewer',
    perspective: 'How could someone misuse this?',
    focus_areas: ['Access rights', 'Personal data', 'Secrets'],
    signal_keywords: ['permission', 'role', 'token', 'privacy', 'upload'],
    review_criteria: [
      'Permissions are defined for every action',
      'Personal data is stored only as long as needed',
      'All external input is validated',
    ],
    owns: ['Access rules', 'Handling of secrets'],
    does_not_own: ['Visual design'],
    expertise_description:
      'Experienced in finding ways in which a feature can be used to harm its users.',
    review_methodology:
      'List who has access to each new function, then check what the least trusted of them could do with it.',
    example_feedback: [
      {
        issue: 'Anyone who gets the link to a report can open it, and the link never expires.',
        suggestion: 'Require a sign-in to open reports, or let their owners disable the links.',
      },
    ],
  },
};
