/** Stops a plain action. The person reads the message as it stands; callers branch on the code. */
export class ActionError extends Error {
  override readonly name = "ActionError";
  readonly code: string;
  /** Of the HTTP answer. */
  readonly status: number;

  constructor(code: string, message: string, status = 400, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
    this.status = status;
  }
}

export interface ActionRequest {
  /** As it was sent; each action checks what it uses. */
  body: unknown;
  /** The Local team that the caller means, if any. */
  workspace: string | undefined;
}

type Action = (request: ActionRequest) => unknown;

/** The actions of one family, by name. */
export type Actions = Readonly<Record<string, Action>>;
