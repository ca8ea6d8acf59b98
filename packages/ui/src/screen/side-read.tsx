import { RotateCw } from "lucide-react";
import { Component, type ReactNode, Suspense, use } from "react";
import { SecondaryButton } from "../controls/button.tsx";
import styles from "./side-read.module.css";

/**
 * The value of a read for one part of a page. While it is out that part waits, and a failure stays
 * there: the `SideReadBoundary` around it shows both. Any other value comes back as it is.
 */
export function useSideRead<Value>(read: Value | PromiseLike<Value>): Value {
  return isPromiseLike(read) ? use(read) : read;
}

function isPromiseLike<Value>(read: Value | PromiseLike<Value>): read is PromiseLike<Value> {
  return typeof read === "object" && read !== null && "then" in read;
}

export interface CatchSideReadProps {
  /** A new read forgets the failure of the one before. */
  read: unknown;
  failed: (error: unknown) => ReactNode;
  children: ReactNode;
}

interface Caught {
  read: unknown;
  error?: { thrown: unknown };
}

export class CatchSideRead extends Component<CatchSideReadProps, Caught> {
  override state: Caught = { read: this.props.read };

  static getDerivedStateFromError(thrown: unknown): Partial<Caught> {
    return { error: { thrown } };
  }

  static getDerivedStateFromProps({ read }: CatchSideReadProps, caught: Caught): Caught | null {
    return read === caught.read ? null : { read, error: undefined };
  }

  override render(): ReactNode {
    const { error } = this.state;
    return error ? this.props.failed(error.thrown) : this.props.children;
  }
}

export interface SideReadBoundaryProps {
  read: unknown;
  /** Stands there while the read is out. */
  fallback?: ReactNode;
  failed?: (error: unknown) => ReactNode;
  children: ReactNode;
}

/** Lets one part of a page wait or fail. The page around it never does. */
export function SideReadBoundary(props: SideReadBoundaryProps) {
  const { read, fallback = null, failed = () => null, children } = props;
  return (
    <CatchSideRead read={read} failed={failed}>
      <Suspense fallback={fallback}>{children}</Suspense>
    </CatchSideRead>
  );
}

export interface SideReadRetryProps {
  /** What did not load. */
  label: string;
  onRetry?: () => void;
  testId?: string;
  className?: string;
}

/** A part of a page that did not load: small, because the page around it is fine. */
export function SideReadRetry(props: SideReadRetryProps) {
  const { label, onRetry, testId = "side-read-retry", className } = props;
  return (
    <div role="status" className={`${styles.retry} ${className ?? ""}`} data-testid={testId}>
      {label}
      {onRetry && (
        <SecondaryButton size="small" onClick={onRetry} testId={`${testId}-button`}>
          <RotateCw size={13} />
          Retry
        </SecondaryButton>
      )}
    </div>
  );
}
