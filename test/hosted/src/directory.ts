import { randomBytes, randomUUID } from "node:crypto";

export interface Person {
  userId: string;
  /** Who they are in every workspace's log. */
  principalId: string;
  name: string;
  email: string;
}

export interface Invitation {
  id: string;
  email: string;
  createdAt: string;
}

export interface Workspace {
  orgId: string;
  tenantId: string;
  workspaceId: string;
  name: string;
  githubOwners: string[];
  /** Its members keep their work on their own computers. */
  isLocalTeam: boolean;
  members: { userId: string; role: "admin" | "member"; joinedAt: string }[];
  /** The accounts that left. Their names stay at what they did. */
  left: string[];
  invitations: Invitation[];
}

/** Who is who at the service: people, workspaces, memberships and invitations. Kept in memory. */
export class Directory {
  readonly people: Person[] = [];
  readonly workspaces: Workspace[] = [];
  readonly #now: () => number;

  constructor(now: () => number) {
    this.#now = now;
  }

  addPerson(name: string): Person {
    const word = name.toLowerCase().replace(/[^a-z]+/g, "");
    const person = {
      userId: `user_${word}`,
      principalId: randomUUID(),
      name,
      email: `${word}@example.com`,
    };
    this.people.push(person);
    return person;
  }

  /** The first person becomes the workspace's admin. */
  addWorkspace(
    name: string,
    people: Person[],
    more: Partial<Pick<Workspace, "githubOwners" | "isLocalTeam">> = {},
  ): Workspace {
    const workspace: Workspace = {
      orgId: `org_${randomBytes(12).toString("hex")}`,
      tenantId: randomUUID(),
      workspaceId: randomUUID(),
      name,
      githubOwners: [],
      isLocalTeam: false,
      members: [],
      left: [],
      invitations: [],
      ...more,
    };
    for (const { userId } of people) this.join(workspace, userId);
    this.workspaces.push(workspace);
    return workspace;
  }

  join(workspace: Workspace, userId: string): void {
    if (workspace.members.some((member) => member.userId === userId)) return;
    const role = workspace.members.length === 0 ? "admin" : "member";
    workspace.members.push({ userId, role, joinedAt: this.#time() });
  }

  leave(workspace: Workspace, userId: string): void {
    workspace.members = workspace.members.filter((member) => member.userId !== userId);
    workspace.left.push(userId);
  }

  invite(workspace: Workspace, email: string): Invitation {
    const invitation = {
      id: `inv_${randomBytes(8).toString("hex")}`,
      email,
      createdAt: this.#time(),
    };
    workspace.invitations.push(invitation);
    return invitation;
  }

  person(userId: string): Person | undefined {
    return this.people.find((person) => person.userId === userId);
  }

  workspace(orgId: string): Workspace | undefined {
    return this.workspaces.find((workspace) => workspace.orgId === orgId);
  }

  workspacesOf(userId: string): Workspace[] {
    return this.workspaces.filter(({ members }) =>
      members.some((member) => member.userId === userId),
    );
  }

  #time(): string {
    return new Date(this.#now()).toISOString();
  }
}
