/*
 * Keeps projects and drafts in two maps in memory, behind the interface of the project library. A
 * save goes through `saveProject`, which checks the revision and stores a copy, and then reads the
 * stored opening back to drop the draft changes it covers. A draft can grow after a save from the
 * same opening or when it brings its own `start`; otherwise it is refused. The maps are returned
 * with the library, so a caller can look into them or fill them directly.
 */
import type { KeptDraft } from '../../shared/draft.ts';
import { Failure } from '../../shared/failure.ts';
import type { Opening } from '../../shared/opening.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import type { ProjectLibrary } from './project-library.ts';

interface Stored {
  id: string;
  revision: number;
  opening?: Opening;
  title: string;
  nodes: unknown[];
}

/** Remembers the last projects in memory. */
export function createLastProjects() {
  const last = new Map<string, string>();
  return {
    getLastWorkflowId: async (accountId = '') => last.get(accountId),
    setLastWorkflowId: (workflowId: string, accountId = '') => last.set(accountId, workflowId),
    clearLastWorkflowId: (accountId = '') => last.delete(accountId),
  };
}

/**
 * A library in memory. Like the real one, it checks revisions, removes saved changes from drafts, and
 * doesn't save that a node is being generated.
 */
export function createLibrary() {
  const projects = new Map<string, Stored>();
  const drafts = new Map<string, KeptDraft>();

  /** Saves a project as the server of a browser's page does, which has no drafts. */
  async function saveProject({
    expectedRevision,
    expectedOpening,
    ...sent
  }: Parameters<ProjectLibrary['save']>[0]) {
    // A project that was created without being opened has no opening.
    const { id, opening = { id: '', version: 0 }, ...fields } = sent as unknown as Stored;
    const stored = projects.get(id);
    // One match is enough: the expected revision or the opening. With revision 3 stored and 2
    // expected, a save from another opening is refused, while one from the opening that saved last
    // goes through.
    if (stored && stored.revision !== expectedRevision && stored.opening?.id !== opening.id) {
      throw new Failure('Workflow changed in another window. Reload before saving.', {
        code: 'WORKFLOW_CONFLICT',
      });
    }
    // A project that isn't stored yet gets revision 1.
    const revision = (stored?.revision ?? 0) + 1;
    const nodes = fields.nodes.map(withoutProgress);
    // The opening is stored with the revision it led to, and its id is what the next save is
    // compared with.
    const saved = { ...fields, nodes, id, revision, opening: { ...opening, revision } };
    // A copy is stored, so nodes that the caller changes later don't change the saved project.
    projects.set(id, structuredClone(saved));
    return { success: true as const, id, revision, updatedAt: '' };
  }

  const library: ProjectLibrary = {
    ...createLastProjects(),
    async save(project) {
      const saved = await saveProject(project);
      const { id, revision } = saved;
      const { opening = { id: '', version: 0 } } = projects.get(id) as Stored;
      // With changes of versions 3, 4 and 5 and a saved opening at version 4, version 5 alone
      // stays in the draft.
      const changes = drafts.get(id)?.changes.filter(({ version }) => version > opening.version);
      const base = { revision, openingId: opening.id };
      // The `base` marks the draft as belonging to a saved project, which keeps it out of
      // `readUnsaved`.
      drafts.set(id, { ...draftAt(id, opening.id), base, changes: changes ?? [] });
      return saved;
    },
    async load(id) {
      const stored = projects.get(id);
      if (!stored) throw new Failure('Workflow not found', { code: 'NOT_FOUND' });
      return structuredClone(stored) as never;
    },
    loadQueue: async () => {},
    loadPublic: async () => ({ title: 'Shared', nodes: [], revision: 9 }),
    recent: async () => [...projects.keys()].map((id) => ({ id, nodeCount: 0, imageUrls: [] })),
    remove: async (id) => projects.delete(id),
    async appendDraft({ workflowId, opening, draft, start }) {
      // A `start` replaces the draft kept so far, and its fields win over the defaults of
      // `draftAt`.
      const kept = start && { ...draftAt(workflowId, opening.id), ...start };
      const known = kept ?? drafts.get(workflowId);
      // Without a draft the left side is undefined, so an unknown project is refused in the same
      // way as another opening.
      if (known?.openingId !== opening.id) {
        throw new Failure('The draft has to start anew', { code: 'DRAFT_UNKNOWN' });
      }
      const change = structuredClone({ version: opening.version, draft });
      drafts.set(workflowId, { ...known, changes: [...known.changes, change] });
    },
    readDraft: async (id) => drafts.get(id),
    readUnsaved: async () => [...drafts.values()].filter(({ base }) => !base),
    discardDraft: async (id) => drafts.delete(id),
  };
  /** The project that was created at this place: the first, the second and so on. */
  const nth = (place: number) => [...projects.values()][place - 1] as Stored;
  return { library, saveProject, projects, drafts, nth };
}

/**
 * A node that was loading becomes 'success' if it still has a result from before, and 'idle' if
 * not. Nodes with another status are returned as they are.
 */
function withoutProgress(saved: unknown) {
  const node = saved as WorkflowNode;
  if (!['queued', 'loading', 'error'].includes(node.status)) return node;
  const status = node.resultUrl ? 'success' : 'idle';
  return { ...node, status, errorMessage: undefined, generationStartTime: undefined };
}

const draftAt = (workflowId: string, openingId: string): KeptDraft => ({
  workflowId,
  openingId,
  isWhole: false,
  changes: [],
});
