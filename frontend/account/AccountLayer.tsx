/*
 * Decides from two stores which account dialogs exist at the moment: the dialog store opens
 * sign-in and advisor, the auth store supplies the expiry message. Each dialog's code is imported
 * on demand.
 */
import { FeatureView } from "../shell/features/FeatureView.tsx";
import { hasAccountService } from "./accountClient.ts";
import { useAccountDialogs } from "./accountDialogs.ts";
import { CustomerServiceButton } from "./advisor/CustomerServiceButton.tsx";
import { useAuthStore } from "./authStore.ts";

/**
 * These loaders stand outside the component so that each keeps one identity across renders.
 */
const loadLogin = () => import("./signIn/LoginDialog.tsx");
const loadAdvisor = () => import("./advisor/EmployeeContactDialog.tsx");
const loadExpiry = () => import("./session/SessionExpiredDialog.tsx");

/** The account's dialogs (sign-in, advisor, expired sign-in) and the customer service button, drawn over the window. */
export default function AccountLayer() {
  const { isLoginOpen, isAdvisorOpen } = useAccountDialogs();
  const kickMessage = useAuthStore((state) => state.kickMessage);
  // Serves as the advisor dialog's key, so another account gets a freshly mounted dialog without
  // the previous account's state.
  const accountCode = useAuthStore(({ user }) => user?.accountCode);
  return (
    <>
      {hasAccountService() && <CustomerServiceButton />}
      {isAdvisorOpen && <FeatureView key={accountCode} quiet load={loadAdvisor} />}
      {isLoginOpen && <FeatureView quiet load={loadLogin} />}
      {kickMessage !== null && !isLoginOpen && (
        <FeatureView quiet load={loadExpiry} props={{ message: kickMessage }} />
      )}
    </>
  );
}
