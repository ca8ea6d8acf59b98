import { ArrowDown } from "lucide-react";
import { SecondaryButton } from "../../controls/button.tsx";
import styles from "./conversation-view.module.css";

export interface FollowButtonProps {
  isWorking: boolean;
  onFollow: () => void;
}

/** Back to the end, where the thread grows. */
export function FollowButton({ isWorking, onFollow }: FollowButtonProps) {
  return (
    <SecondaryButton className={styles.follow} onClick={onFollow}>
      <ArrowDown size={14} aria-hidden />
      {isWorking ? "Follow" : "Jump to latest"}
    </SecondaryButton>
  );
}
