// Each node of the page goes by an id of its own, which no other ever gets. A control whose action changes, such as a
// send button that now stops, is another one from then on: a press that was meant for the old one finds nothing.

/** The attribute into which the page writes what a control does now. */
export const ACTION_KEY = 'data-zuv-action-key';

interface Name {
  id: string;
  /** The action under which it got this id. */
  binding: string;
}

export function createIdentity() {
  const nodes = new Map<string, Node>();
  const names = new WeakMap<Node, Name>();
  /** Nodes that keep their ids while they are out of the page. */
  const awaited = new WeakSet<Node>();
  /** The ids of nodes that have got another one since. */
  let abandoned: string[] = [];
  let serial = 0;

  /** What the node belongs to, told by the nearest control that says so. */
  function bindingOf(node: Node): string {
    const element = node instanceof Element ? node : node.parentElement;
    return element?.closest(`[${ACTION_KEY}]`)?.getAttribute(ACTION_KEY) ?? '';
  }

  const nameOf = (node: Node): Name | undefined => {
    const name = names.get(node);
    return name && nodes.get(name.id) === node ? name : undefined;
  };

  /** Gives a node its id back: it is about to come back into the page, as the same that it was. */
  function revive(node: Node): void {
    const name = names.get(node);
    if (name) nodes.set(name.id, node);
  }

  return {
    bindingOf,

    /** The id of a node. `binding` is what it belongs to, which a caller that walks down the page has at hand. */
    idOf(node: Node, binding = bindingOf(node)): string {
      if (awaited.has(node)) revive(node);
      const name = nameOf(node);
      if (name?.binding === binding) return name.id;
      if (name) {
        nodes.delete(name.id);
        abandoned.push(name.id);
      }
      const id = `n${++serial}`;
      names.set(node, { id, binding });
      nodes.set(id, node);
      return id;
    },

    revive,

    /** Lets a node keep its id: something is on its way to it, and it may be out of the page meanwhile. */
    expect: (node: Node) => void awaited.add(node),

    nodeOf: (id: string): Node | undefined => nodes.get(id),

    /** Whether the control still does what it did when the id was given. */
    isStill: (node: Node): boolean => nameOf(node)?.binding === bindingOf(node),

    /** The ids of nodes that have left the page or go by another by now. No other node gets them. */
    retireGone(): string[] {
      const retired = abandoned;
      abandoned = [];
      for (const [id, node] of nodes) {
        if (node.isConnected) continue;
        nodes.delete(id);
        retired.push(id);
      }
      return retired;
    },
  };
}

export type Identity = ReturnType<typeof createIdentity>;
