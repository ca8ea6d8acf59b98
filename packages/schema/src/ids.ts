/** A UUID of any version, in either case. */
export const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i;

/** A ULID: the digits and capital letters without I, L, O and U. As text, ids sort by time. */
export const EVENT_ID = /^[0-9A-HJKMNP-TV-Z]{26}$/;

/** An object's id in a link: of a session, person, project, team, view, issue or doc. */
export const OBJECT_ID = /^[A-Za-z0-9][A-Za-z0-9_-]{0,127}$/;

/** The id of a hosted or a Local team. */
export const ORG_ID = /^org_[A-Za-z0-9]{1,64}$/;

/**
 * One "@" and, after it, a "." with something on both sides; no white space.
 * A form that accepts an address also limits its length.
 */
export const EMAIL = /^[^\s@]+@[^\s@][^\s@.]*\.[^\s@]+$/;

/** A repository as GitHub spells it. Each record has its own limits and words on top. */
export const OWNER_NAME = /^[A-Za-z0-9_.-]+\/[A-Za-z0-9_.-]+$/;

/** A git object as working-tree records name it. */
export const GIT_OBJECT_ID = /^[0-9a-f]{40,64}$/;

/** A full git object id: SHA-1 or SHA-256, nothing in between. */
export const FULL_GIT_OBJECT_ID = /^(?:[0-9a-f]{40}|[0-9a-f]{64})$/;

/** The SHA-256 of some bytes. */
export const SHA256 = /^[0-9a-f]{64}$/;
