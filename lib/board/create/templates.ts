/** What a new board can begin with. */
type BoardTemplate = {
  readonly id: string;
  readonly name: string;
  /** Says in a line what it is for. */
  readonly note: string;
  readonly cards: readonly StarterCard[];
};

type StarterCard = {
  readonly title: string;
  readonly description?: string;
  readonly checklist?: readonly string[];
};

/** The templates in the order in which they are offered. */
export const BOARD_TEMPLATES: readonly BoardTemplate[] = [
  {
    id: 'default',
    name: 'Getting started',
    note: 'A few cards explaining the board.',
    cards: [
      { title: 'Hold me, then drag to Doing' },
      { title: 'Open me to add a checklist', checklist: ['Set a due date', 'Assign someone'] },
      {
        title: 'Invite the people who share this board',
        description: 'Open the board menu and choose Invite people, or press I.',
      },
    ],
  },
  {
    id: 'household',
    name: 'Household',
    note: 'Plan shared chores, shopping and arrangements.',
    cards: [
      {
        title: 'Agree this week’s household jobs',
        description: 'Add a checklist, then assign each job to someone you have invited.',
      },
      {
        title: 'Shopping and supplies',
        description: 'Keep the shopping list in a checklist. Add a due date when it needs to be ready.',
      },
      {
        title: 'Upcoming arrangements',
        description: 'Add the details your household needs and choose a due date.',
      },
    ],
  },
  {
    id: 'small-team',
    name: 'Small team',
    note: 'Make scope, ownership and review visible.',
    cards: [
      {
        title: 'Agree the outcome and scope',
        description: 'Write the intended result, what is included and how you will check it.',
      },
      {
        title: 'Choose the next piece of work',
        description: 'Break this into a checklist, choose a due date and assign an invited team member.',
      },
      {
        title: 'Review the work together',
        description: 'Record evidence and decisions in comments before moving the card to Done.',
      },
    ],
  },
  {
    id: 'agent-work',
    name: 'Agent work',
    note: 'Prepare an explicit task, disclosure and human review. Creates no room or execution grant.',
    cards: [
      {
        title: 'Define the task and acceptance criteria',
        description: 'Describe a bounded outcome and the evidence you want the agent to return.',
      },
      {
        title: 'Review what the agent may receive',
        description:
          'Use Ask an agent. Choose the admitted room and exact installation, check its provider and tool policy, then review the disclosure.',
      },
      {
        title: 'Review the result before changing this board',
        description:
          'Accept or reject the signed result in its room. Separately approve exact card changes. Completion does not move a card to Done automatically.',
      },
    ],
  },
];

export function boardTemplate(id: string): BoardTemplate {
  const template = BOARD_TEMPLATES.find((each) => each.id === id);
  if (!template) throw new Error('Unknown board template');
  return template;
}
