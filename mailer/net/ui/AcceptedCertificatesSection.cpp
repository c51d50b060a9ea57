/*
 * Lists the server certificates the user has accepted and lets them view or withdraw each one. The
 * section works on its own copy of the accepted entries: deleting a row moves its entry to a
 * second list, and the table is rebuilt from what remains. Only Commit hands the collected entries
 * to ServerQuestions, so nothing is withdrawn there before that.
 */
#include "net/ui/AcceptedCertificatesSection.h"

#include "net/ui/CertificateChain.h"
#include "net/ui/ServerQuestions.h"
#include "net/ui/TextNames.h"
#include "settings/preferences/ItemList.h"
#include "settings/preferences/PageSection.h"
#include "ui/base/Lng.h"

namespace mailer {

namespace {

constexpr PageRow kRows[] = {rows::Heading("lAccepted", NamedText::AcceptedCaption),
                             rows::Plain(PageRow::Custom, "pnAccepted")};

class AcceptedCertificatesSection final : public preferences::PageSection {
public:
    AcceptedCertificatesSection(Services& services, ServerQuestions& questions)
        : PageSection(services, "tsAcceptedCertificates", kRows),
          questions_(questions),
          accepted_(questions.AcceptedCertificates()),
          list_(Put("pnAccepted", new preferences::ItemList(
                                      "lvAccepted", {NamedText::AcceptedServer, NamedText::AcceptedOwner,
                                                     NamedText::CertValidUntil}))) {
        const auto any = &preferences::ItemList::AnyRow;
        list_->AddAction({"bViewAccepted", NamedText::CertView, Qt::Key_Return,
                          [this](int row) {
                              ViewCertificate({accepted_[std::size_t(row)].certificate}, questions_, list_);
                          },
                          any});
        list_->AddAction({"bWithdraw", Text::Delete, Qt::Key_Delete,
                          [this](int row) {
                              // Must come before the erase, after which the same index means the
                              // next entry or none.
                              withdrawn_.push_back(accepted_[std::size_t(row)]);
                              accepted_.erase(accepted_.begin() + row);
                              // Keeps the selection at the same position, now held by the
                              // following entry. Deleting row 2 of three passes 2 with only two
                              // rows left, so SetRows can get an index equal to the row count.
                              Show(row);
                          },
                          any});
        Show(0);
        // Decided once, on opening: withdrawing the last entry later empties the list but does not
        // hide the page.
        page_->setVisible(!accepted_.empty());
    }

    // With nothing withdrawn, returns a default Status without calling ServerQuestions.
    Status Commit(TDataContainer&) override {
        return withdrawn_.empty() ? Status() : questions_.Withdraw(withdrawn_);
    }

private:
    // Adds exactly one row per entry, in the order of accepted_, because the actions use the row
    // number as an index into it. A certificate that yields no description therefore still gets a
    // row, with empty owner and date.
    void Show(int selected) {
        std::vector<QStringList> rows;
        for (const auto& [host, certificate] : accepted_) {
            const auto chain = DescribeChain({certificate}, {});
            const bool isForAll = host == AcceptedCertificate::kAnyHost;
            rows.push_back({isForAll ? Lng(NamedText::AcceptedForAll) : QString::fromStdString(host),
                            chain.empty() ? QString() : chain.front().name,
                            chain.empty() ? QString() : chain.front().validTo});
        }
        list_->SetRows(rows, selected);
    }

    ServerQuestions& questions_;
    std::vector<AcceptedCertificate> accepted_, withdrawn_;
    preferences::ItemList* const list_;
};

}

std::unique_ptr<PreferenceSection> MakeAcceptedCertificatesSection(Services& services,
                                                                   ServerQuestions& questions) {
    return std::make_unique<AcceptedCertificatesSection>(services, questions);
}

}
